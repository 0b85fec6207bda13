import type { EventPublisher } from '../../../base/events/event-publisher';
import type { LegacyAnnotation } from '../annotation';

export type ConditionTopic = `ivTriggerCondition:${string}`;

/** Events of the viewer's pointer, and changes of the conditions that triggers depend on. */
export type AnnotationTopics = {
  annotationMouseOver: [LegacyAnnotation];
  annotationMouseOut: [LegacyAnnotation];
  annotationClick: [LegacyAnnotation];
  annotationClose: [LegacyAnnotation];
} & { [topic in ConditionTopic]: [holds: boolean] };

export type AnnotationBus = EventPublisher<AnnotationTopics>;
