/*
 * Opens click cards in a real layout and checks where the card and its arrow land, and that
 * closing wins over an opening that is still pending.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ClickcardWidget } from './clickcard';

afterEach(() => {
  vi.useRealTimers();
  document.body.innerHTML = '';
});

function openCard(style: string, attributes = ''): { card: HTMLElement; target: HTMLElement } {
  document.body.innerHTML = `<style>.zv-uix-clickcard-card { position: absolute; width: 100px; height: 80px }</style>
<div class="zv-uix-clickcard"><div id="target" style="position: absolute; ${style}" data-position="bottomright" ${attributes}>
</div></div>`;
  const target = document.getElementById('target')!;
  vi.useFakeTimers();
  ClickcardWidget.getInstance().show(target);
  vi.runAllTimers();
  return { card: document.querySelector<HTMLElement>('.zv-uix-clickcard-card')!, target };
}

// In the first case, the target ends at x 80 and y 90. The card starts 12 px to its right, at 92,
// and 40 + 6 px higher, at 44, with the arrow at 40 / 2 - 12 = 8. For a height of 10, the arrow
// would be at -7, so it gets 6, and the card moves up by 7 more.
test.each([
  { case: 'beside its target', style: 'left: 20px; top: 50px; width: 60px; height: 40px', x: 92, y: 44, arrow: '8px' },
  {
    case: 'lower beside a low one',
    style: 'left: 20px; top: 50px; width: 60px; height: 10px',
    x: 92,
    y: 37,
    arrow: '6px',
  },
  {
    case: 'on the other side',
    style: 'right: 20px; top: 50px; width: 60px; height: 40px',
    x: -112,
    y: 44,
    arrow: '8px',
  },
  {
    case: 'out of view when told so',
    style: 'right: 20px; top: 50px; width: 60px; height: 40px',
    attributes: 'data-force-position="1"',
    x: 72,
    y: 44,
    arrow: '8px',
  },
])('a card opens $case', ({ style, attributes, x, y, arrow }) => {
  const { card, target } = openCard(style, attributes);
  const { left, top } = card.getBoundingClientRect();
  // The left edge of a target held by its right edge depends on the window's width, so x counts
  // from there: -112 is the card's width of 100 and the gap of 12.
  const expectedLeft = style.startsWith('right') ? target.getBoundingClientRect().left + x : x;
  expect([left, top]).toEqual([expectedLeft, y]);
  expect(card.querySelector<HTMLElement>('.zv-uix-card-border-arrow')!.style.top).toBe(arrow);
  ClickcardWidget.getInstance().hide(target);
  expect(card.style.display).toBe('none');
});

test('a card that closes before it has appeared stays closed', () => {
  const { card, target } = openCard('left: 20px');
  const cards = ClickcardWidget.getInstance();
  cards.hide(target);
  cards.show(target);
  cards.closeCurrentCard();
  vi.runAllTimers();
  expect(card.style.display).toBe('none');
  expect(document.querySelector('iframe')).toBeNull();
});
