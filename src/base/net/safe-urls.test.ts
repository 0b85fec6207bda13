/*
 * Runs each address through the filters for links, frames and scripts: an allowed address must
 * come back unchanged, a refused one as `INERT_URL`.
 */
import { expect, test } from 'vitest';
import { passScriptUrl } from '../dom/trusted-texts';
import { INERT_URL, sanitizeUrl, toWebUrl } from './safe-urls';

test.for<[url: string, link: boolean, frame: boolean, script: boolean]>([
  ['HTTPS://a.example/javascript:b', true, true, true],
  ['/a?b=c:d', true, true, true],
  ['mailto:a@b.example', true, false, false],
  ['brisa-extension://a/b.js', false, false, true],
  ['data:text/html,<script>a()</script>', false, false, false],
  ['javascript:a()//.html', false, false, false],
  [' java\nscript:a()', false, false, false],
])('%j: whether it may be that of a link, a frame, a script', ([url, ...expected]) => {
  // `String` makes the three results comparable as plain texts, whatever type `passScriptUrl`
  // returns.
  const passed = [sanitizeUrl(url), toWebUrl(url), passScriptUrl(url)].map(String);
  expect(passed).toEqual(expected.map((isAllowed) => (isAllowed ? url : INERT_URL)));
});
