import { Creative } from './creatives';

/** What a companion, an overlay or an icon is made of: one of several forms that an ad server offers. */
export interface VastResource {
  readonly resourceType: 'Static' | 'IFrame' | 'Html';
  /** In lower case. */
  readonly creativeType?: string;
  /** An address or, of "Html", the markup. */
  readonly content: string;
}

/** A creative that isn't a video. */
export abstract class ResourceCreative extends Creative {
  apiFramework: string | undefined;
  clickThroughUrl: string | undefined;
  clickTrackingUrls: string[] = [];

  constructor(
    id: string,
    readonly width: number,
    readonly height: number,
    /** Empty for a creative without content. */
    readonly resourceType: VastResource['resourceType'] | '',
    readonly creativeType: string | undefined,
    readonly resource: string,
  ) {
    super();
    this.id = id.trim() || `${Math.random().toString(36).slice(2)}_vak`;
  }
}

/** Shown beside or after the video or, as an overlay, on it. Subclasses know how to draw their kind of resource. */
export class CompanionCreative extends ResourceCreative {
  /** Not an overlay. */
  isCompanion = false;
}
