/*
 * Checks which button each of the two sentinels passes the focus to, and that disabling the wrap
 * takes both out of the player again.
 */
import { afterEach, expect, test } from 'vitest';
import { FocusWrap } from './focus-wrap';

afterEach(() => {
  document.body.innerHTML = '';
});

test('in fullscreen the focus goes round inside the player', () => {
  document.body.innerHTML = `
    <div id="player" tabindex="-1">
      <button style="display: none"></button>
      <div><button id="first"></button><button></button></div>
      <div><button id="last"></button><button aria-hidden="true"></button></div>
      <div style="visibility: hidden"><button></button></div>
    </div>`;
  const player = document.getElementById('player')!;
  const wrap = new FocusWrap(player);
  wrap.enable();
  const before = player.firstElementChild as HTMLElement;
  const after = player.lastElementChild as HTMLElement;
  player.focus();
  // From the player itself, the first sentinel leads to the first button; from a button, it wraps
  // round to the last. The last sentinel leads to the first button both times, since the focus
  // comes from a button.
  const stops = [before, before, after, after].map((sentinel) => {
    sentinel.focus();
    return document.activeElement!.id;
  });
  expect(stops).toEqual(['first', 'last', 'first', 'first']);
  wrap.disable();
  expect(player.children).toHaveLength(4);
  wrap.dispose();
});
