/*
 * Shows a row of elements one page at a time and moves it sideways by changing the list's `left`
 * style. The arrows change `firstVisible`, and `layout` derives the offset, the hidden items and
 * the arrows' state from it. Neither `setItems` nor `clear` calls `layout`, so the caller does so
 * once the items can be measured.
 */
import { translateMessage } from '../../../base/page/message-table';
import { UiElement, type UiTemplate } from '../../../ui/ui-component';

const makeButton = (name: 'prev' | 'next', title: string): UiTemplate => ({
  tag: 'button',
  classes: ['ad-carousel-nav-button', `ad-carousel-nav-${name}`],
  attributes: { type: 'button', 'aria-label': title },
  children: [
    {
      tag: 'span',
      classes: [`ad-carousel-${name}-icon`, 'zv-uix-tooltip', 'zv-sprite'],
      attributes: { title, 'data-tooltip-text': title },
    },
  ],
});

/** A row of items with two arrows, each of which turns a page. */
export class AdCarousel extends UiElement {
  private firstVisible = 0;
  private items: UiElement[] = [];
  private readonly list = this.namedElements['ad-carousel-list'];
  private readonly clip = this.namedElements['ad-carousel-clip'];
  private readonly previous = this.namedElements['ad-carousel-nav-prev'];
  private readonly next = this.namedElements['ad-carousel-nav-next'];

  constructor() {
    super({
      tag: 'div',
      class: 'ad-carousel',
      children: [
        {
          tag: 'div',
          class: 'ad-carousel-clip',
          children: [{ tag: 'ul', classes: ['ad-carousel-list', 'ad-carousel-list-animation'] }],
        },
        makeButton('prev', translateMessage('Prev')),
        makeButton('next', translateMessage('Next')),
      ],
    });
    this.listenOn(this.previous, 'click', (event: Event) => this.turn(event, -1));
    this.listenOn(this.next, 'click', (event: Event) => this.turn(event, 1));
  }

  /**
   * Takes ownership of the items: the next `setItems`, `clear` or disposal of the carousel
   * disposes them.
   */
  setItems(items: UiElement[]): void {
    this.clear();
    this.items = items;
    for (const { element } of items) {
      const listItem = document.createElement('li');
      listItem.className = 'ad-carousel-listitem';
      const box = listItem.appendChild(document.createElement('div'));
      box.className = 'ad-carousel-item';
      box.appendChild(element);
      this.list.appendChild(listItem);
    }
  }

  clear(): void {
    for (const item of this.items) item.dispose();
    this.items = [];
    this.list.textContent = '';
    this.firstVisible = 0;
  }

  private turn(event: Event, pages: number): void {
    event.preventDefault();
    const target = this.firstVisible + pages * this.getPageSize();
    // Keeps the index within the row: with 10 items, a page of 4 and `firstVisible` 2, going back
    // aims at -2 and stops at 0.
    this.firstVisible = Math.min(Math.max(target, 0), this.items.length - 1);
    this.layout();
  }

  private getItemWidth(index: number): number {
    return this.list.children[index]?.getBoundingClientRect().width ?? 0;
  }

  /**
   * The first item is measured apart from the others, as its width may differ. With a clip of 500
   * and items of 120, (500 - 120) / 120 rounds to 3, plus 1 gives 4. Without a measurable second
   * item, a page is one item.
   */
  private getPageSize(): number {
    const width = this.getItemWidth(1);
    return width ? Math.round((this.clip.clientWidth - this.getItemWidth(0)) / width) + 1 : 1;
  }

  layout(): void {
    const { firstVisible, next, previous } = this;
    const end = firstVisible + this.getPageSize();
    this.list.style.left = `${-firstVisible * this.getItemWidth(1)}px`;
    // Hides the items beside the visible page, so that the keyboard can't reach them.
    Array.from(this.list.children).forEach((item, i) => {
      (item as HTMLElement).style.visibility = i < firstVisible || i >= end ? 'hidden' : '';
    });
    // Read before the arrows change, because a focused button can lose the focus when it is
    // hidden.
    const hadFocus = [previous, next].some((button) => button === document.activeElement);
    previous.hidden = firstVisible === 0;
    next.hidden = end >= this.items.length;
    // Moves the focus only if exactly one arrow is left, so keyboard users stay in the carousel.
    if (hadFocus && !previous.hidden !== !next.hidden) (previous.hidden ? next : previous).focus();
  }

  protected override releaseResources(): void {
    this.clear();
    super.releaseResources();
  }
}
