/*
 * Sends one probe that gets a body and one that gets no answer. Whichever callback runs settles
 * the promise, so the text shows both the outcome and its details.
 */
import { expect, test } from 'vitest';
import { PathProbe } from './path-probe';

test.each([
  ['a body', 'data:,abc', /^rc\.200;lb\.3;rt\.0\.\d{3};shost\.;trigger\.cms$/],
  ['no answer', 'http://localhost:1/', /^pathprobe\.net false localhost 0$/],
])('reports %s', async (_, url, expected) => {
  const report = await new Promise((resolve) => {
    const probe = new PathProbe(url, 'cms', resolve, ({ errorCode, fatal, details }) =>
      resolve([errorCode, fatal, details.shost, details.lb].join(' ')),
    );
    probe.send();
  });
  expect(report).toMatch(expected);
});
