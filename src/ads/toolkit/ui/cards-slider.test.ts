/*
 * Checks in a real layout that paging to the end of the product slider brings the last card fully
 * inside the companion's edges.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { adsSdkSettings } from '../core/settings';
import { CardsSliderCompanion } from '../creatives/cards-slider-companion';
import { AdCard } from '../model/ad-cards';
import './ad-companions.css';

beforeEach(() => {
  adsSdkSettings.servicePlayerMode = true;
});
afterEach(() => document.querySelector('.iv-cards-companion')?.remove());

test.for([3, 5])('of %d products the last one can be seen whole', (count) => {
  const cards = Array.from({ length: count }, () => new AdCard());
  const element = document.body.appendChild(new CardsSliderCompanion(cards, undefined, []).getElement());
  const list = element.querySelector('ul')!;
  // A running transition would make the measured positions lag behind the clicks.
  list.style.transition = 'none';
  const next = element.querySelector<HTMLElement>('.iv-cards-slider-next');
  // offsetParent is null once the button isn't displayed, which ends the loop on the last page.
  while (next?.offsetParent) next.click();
  const [outer, last] = [element, list.lastElementChild!].map((part) => part.getBoundingClientRect());
  expect(last.right).toBeLessThanOrEqual(outer.right);
  expect(last.left).toBeGreaterThan(outer.left);
});
