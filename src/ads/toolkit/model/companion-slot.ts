import { Event } from '../../../base/events/event-dispatcher';
import type { Size } from './resource-creatives';

const emptyContent = {
  contentHtml: '',
  contentElement: undefined as HTMLElement | undefined,
  width: 0,
  height: 0,
  /** The page may write the content into a frame of its own. */
  friendlyIframeRendering: true,
  impressionUrls: [] as readonly string[],
  clickUrls: [] as readonly string[],
};

type SlotContent = typeof emptyContent;

/** A place that the page has for companions. */
export class CompanionSlot {
  readonly acceptedSizes: readonly Size[];
  content: Readonly<SlotContent> = emptyContent;

  constructor(
    readonly id: string,
    acceptedSizes: readonly Size[],
  ) {
    this.acceptedSizes = acceptedSizes.map(({ width, height }) => ({ width, height }));
  }

  /** The page gets a placeholder, into which the element goes later. */
  fillCompanionSlot(
    contentElement: HTMLElement,
    { width, height }: Size,
    impressionUrls: readonly string[] = [],
  ): void {
    this.content = {
      contentHtml: '<div></div>',
      contentElement,
      width,
      height,
      friendlyIframeRendering: false,
      impressionUrls,
      clickUrls: [],
    };
  }

  clearCompanionSlot(): void {
    this.content = emptyContent;
  }
}

/** Something happens to the companion in a slot. */
export class CompanionEvent extends Event {
  constructor(
    type: 'companion_impression' | 'companion_click',
    readonly slot: CompanionSlot,
  ) {
    super(type);
  }
}

export class CompanionErrorEvent extends Event {
  constructor(readonly error: Error) {
    super('companion_display_error');
  }
}
