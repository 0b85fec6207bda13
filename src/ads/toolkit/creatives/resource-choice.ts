/*
 * Chooses the resource that suits the browser best and wraps it in the creative class for its
 * kind. `createResourceCreative` returns a single creative and drops the other resources, while
 * `buildCompanionEntry` turns these into alternatives. Both rely on `chooseResource`, so they
 * agree on what is best.
 */
import { hasFlashPlugin } from '../core/flash-plugin';
import type { CompanionEntry } from '../model/companion-entry';
import {
  CompanionCreative,
  type CreativeKind,
  getCreativeKind,
  type Size,
  type VastResource,
} from '../model/resource-creatives';
import type { TrackingEvents } from '../model/tracking-events';
import { FlashCompanionCreative } from './flash-companion';
import { HtmlCompanionCreative } from './html-companion';
import { ImageCompanionCreative } from './image-companion';
import { TextCompanionCreative } from './text-companion';

/** The attributes that companions and overlays have in common. */
export interface CreativeAttributes {
  readonly id: string;
  /**
   * Goes into the companion's entry, not into the creative.
   */
  readonly adSlotId?: string;
  readonly apiFramework?: string;
  readonly size: Size;
}

const isStatic = (resource: VastResource, kind: CreativeKind) =>
  resource.resourceType === 'Static' && getCreativeKind(resource.creativeType) === kind;

/** The kinds of resources, best first. */
const preferences: readonly ((resource: VastResource) => boolean)[] = [
  (resource) => isStatic(resource, 'Flash') && hasFlashPlugin(),
  ({ resourceType }) => resourceType === 'IFrame',
  ({ resourceType }) => resourceType === 'Html',
  (resource) => isStatic(resource, 'Image'),
  (resource) => isStatic(resource, 'Text'),
];

/**
 * The kind decides before the position in the list; among resources of the same kind, the first
 * wins.
 */
function chooseResource(resources: readonly VastResource[]): VastResource {
  for (const isPreferred of preferences) {
    const resource = resources.find(isPreferred);
    if (resource) return resource;
  }
  // Reached if no preference matches, for example with a lone Flash movie and no plug-in. For an
  // empty list this is undefined, so callers must rule that out.
  return resources[0];
}

/** Creates a creative from the best of the resources, or an empty one if there are none. */
export function createResourceCreative(id: string, size: Size, resources: readonly VastResource[]): CompanionCreative {
  if (resources.length === 0) return new CompanionCreative(id, size, '', undefined, '');
  const resource = chooseResource(resources);
  const { resourceType, creativeType, content } = resource;
  if (resourceType === 'Html') return new HtmlCompanionCreative(id, size, creativeType, content);
  if (isStatic(resource, 'Image')) return new ImageCompanionCreative(id, size, creativeType, content);
  if (isStatic(resource, 'Flash')) return new FlashCompanionCreative(id, size, creativeType, content);
  // Passes no content on, because a text ad takes its lines from the ad's extensions.
  if (isStatic(resource, 'Text')) return new TextCompanionCreative(id, size);
  // Frames end up here, as do static resources of other kinds.
  return new CompanionCreative(id, size, resourceType, creativeType, content);
}

/** Creates a companion from the best resource, and its alternatives from all others. Needs at least one resource. */
export function buildCompanionEntry(
  { id, adSlotId, apiFramework, size }: CreativeAttributes,
  clickThroughUrl: string | undefined,
  clickTrackingUrls: readonly string[],
  sequence: number,
  trackingEvents: TrackingEvents | undefined,
  resources: readonly VastResource[],
): CompanionEntry {
  // Passing a single resource forces the choice, so an alternative keeps its own kind even if a
  // better one exists.
  const buildEntry = (resource: VastResource, alternatives: CompanionEntry[]): CompanionEntry => {
    const creative = createResourceCreative(id, size, [resource]);
    Object.assign(creative, { isCompanion: true, apiFramework, clickThroughUrl, sequence });
    // Each creative gets its own array, so adding a URL to one doesn't change the others. The
    // tracking events, in contrast, are one object that the companion shares with its
    // alternatives.
    creative.clickTrackingUrls = [...clickTrackingUrls];
    if (trackingEvents) creative.trackingEvents = trackingEvents;
    return { creative, alternatives, adSlotId, builtByToolkit: false };
  };
  const chosen = chooseResource(resources);
  // Compares objects, not contents: an equal resource in a second object stays as an alternative.
  const others = resources.filter((resource) => resource !== chosen);
  return buildEntry(
    chosen,
    others.map((resource) => buildEntry(resource, [])),
  );
}
