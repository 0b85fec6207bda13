import { Event } from '../../../base/events/event-dispatcher';
import type { Size } from './resource-creatives';

const emptyContent = {
  contentHtml: '',
  contentElement: undefined as HTMLElement | undefined,
  width: 0,
  height: 0,
  /** Whether the page may put the content into a frame. */
  friendlyIframeRendering: true,
  impressionUrls: [] as readonly string[],
  clickUrls: [] as readonly string[],
};

type SlotContent = typeof emptyContent;

/** A place in the host page for a companion: a banner that belongs to an ad. */
export class CompanionSlot {
  readonly acceptedSizes: readonly Size[];
  content: Readonly<SlotContent> = emptyContent;

  constructor(
    readonly id: string,
    acceptedSizes: readonly Size[],
  ) {
    this.acceptedSizes = acceptedSizes.map(({ width, height }) => ({ width, height }));
  }

  /**
   * Fills the slot with an element. The page first puts an empty `<div>` into the slot, then `contentElement` is moved
   * there.
   */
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

/** A companion was shown in its slot, or was clicked. */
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
