/*
 * Cuts the modules' folder out of the core script's address for several forms of address, and
 * feeds a handmade stack trace to the check for a core from another release.
 */
import { expect, test } from 'vitest';
import { setConfigValues } from '../../base/page/config-registry';
import { checkModuleBaseUrl, getModuleBaseUrl } from './module-base-url';

test.each([
  ['//media.example/player-1.2/base.js', 'https://media.example/player-1.2/'],
  ['http://localhost:8080/player-1.2/base.js', 'http://localhost:8080/player-1.2/'],
  ['https://media.example/player-1.2/base.js?v=7', 'https://media.example/player-1.2/'],
  ['https://media.example/player-1.2/base-debug.js', ''],
  ['', ''],
])('modules of %s lie in "%s"', (scriptUrl, baseUrl) => {
  expect(getModuleBaseUrl(scriptUrl, 'https')).toBe(baseUrl);
});

test('a core that runs from another place than its modules is reported', () => {
  const errors: [Error, string][] = [];
  setConfigValues('ERRORS', errors);
  // The first frame has no player folder, so the search moves on to the second and captures its
  // address without `:10:200`.
  const stack = `Error
    at f (https://page.example/app.js:1:2)
    at g (https://media.example/debug-player-1.2/base.js:10:200)`;
  // The stack contains this folder, so the check returns before it searches the frames.
  checkModuleBaseUrl('https://media.example/debug-player-1.2/', stack);
  expect(errors).toHaveLength(0);
  checkModuleBaseUrl('https://media.example/player-1.3/', stack);
  expect(errors[0][0].message).toBe(
    'Player module URL mismatch: https://media.example/debug-player-1.2/base.js vs https://media.example/player-1.3/.',
  );
  expect(errors[0][1]).toBe('WARNING');
});
