/*
 * Checks the exported icons in both forms: as images from the real style sheet and as drawings.
 */
import { afterEach, expect, test } from 'vitest';
import { useSpriteIcons } from './icon-mode';
import * as icons from './icons';
import './icons.css';
import { UiComponent } from './ui-component';

// The mode is a module variable, so it would leak into the next test.
afterEach(() => useSpriteIcons(false));

test('every icon has an image of its own in the style sheet, except the one that is always drawn', () => {
  useSpriteIcons(true);
  // Calls whatever the module exports, so an export that isn't a function returning a template
  // breaks this test.
  const positions = Object.values(icons).map((makeIcon) => {
    const component = new UiComponent(makeIcon());
    component.attachTo(document.body);
    const { backgroundImage, backgroundPositionX } = getComputedStyle(component.element);
    component.dispose();
    return backgroundImage === 'none' ? 'drawn' : backgroundPositionX;
  });
  // Drawn icons share one value, so a second one would fail here too.
  expect(new Set(positions).size).toBe(positions.length);
  expect(positions.filter((position) => position === 'drawn')).toHaveLength(1);
});

test('drawings can be used any number of times', () => {
  const [first, second] = [icons.makePlayIcon, icons.makePlayIcon].map((make) => new UiComponent(make()).element);
  expect(first.querySelector('path.zvp-svg-fill')!.id).not.toBe(second.querySelector('path')!.id);
  expect(first.firstElementChild!.getAttribute('class')).toBe('zvp-svg-shadow');
});
