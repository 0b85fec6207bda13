import type { EventPublisher } from '../../../base/events/event-publisher';
import type { LegacyAnnotation } from '../annotation';

export type ConditionTopic = `ivTriggerCondition:${string}`;

/** What views tell of the viewer, and what triggers hear of annotations and the player. */
export type AnnotationTopics = {
  annotationMouseOver: [LegacyAnnotation];
  annotationMouseOut: [LegacyAnnotation];
  annotationClick: [LegacyAnnotation];
  annotationClose: [LegacyAnnotation];
} & { [topic in ConditionTopic]: [holds: boolean] };

export type AnnotationBus = EventPublisher<AnnotationTopics>;
