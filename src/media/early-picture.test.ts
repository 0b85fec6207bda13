import { expect, test } from 'vitest';
import { type EarlyPicture, setEarlyPicture, takeEarlyAnswer, takeEarlyMediaSource } from './early-picture';

const address = 'https://media.test/videoplayback?range=0-299';

/** Of a file whose headers take 100 bytes, 200 are appended. */
function beginPicture(appended = 200) {
  const calls: string[] = [];
  const buffer = Object.assign(new EventTarget(), {
    abort: () => calls.push('abort'),
    appendBuffer: (data: Uint8Array) => calls.push(`${data.length} from ${data[0]}`),
  }) as unknown as SourceBuffer;
  const picture = {
    element: document.createElement('video'),
    mediaSource: Object.assign(new EventTarget(), { readyState: 'open' }) as unknown as MediaSource,
    answers: new Map([[address, { sentTime: 1, response: Promise.resolve(new Response('media')) }]]),
    files: [{ buffer, appended, headerBytes: 100 }],
    end: async () => calls.push('end'),
  } satisfies EarlyPicture;
  setEarlyPicture(picture);
  return { calls, ...picture };
}

/** Each byte tells its place in the file. */
const readFile = (start: number, end: number) => Uint8Array.from({ length: end - start }, (_, i) => start + i);

test.each([
  { pieces: [[100, 150]], calls: [] },
  { pieces: [[100, 240]], calls: ['40 from 200'] },
  {
    pieces: [
      [100, 200],
      [200, 250],
    ],
    calls: ['50 from 200'],
  },
  { pieces: [[120, 150]], calls: ['abort', '30 from 120'] },
  {
    pieces: [
      [100, 150],
      [160, 190],
      [190, 200],
    ],
    calls: ['abort', '30 from 160', '10 from 190'],
  },
])('of $pieces of a begun file the source buffer gets $calls', ({ pieces, calls }) => {
  const begun = beginPicture();
  expect(takeEarlyAnswer(address)?.sentTime).toBe(1);
  const buffer = takeEarlyMediaSource(begun.element)!.createBuffer('video/mp4');
  buffer.append(readFile(0, 60), true, 0);
  for (const [start, end] of pieces) buffer.append(readFile(start, end), false, start);
  expect(begun.calls).toEqual(['end', ...calls]);
});

test('a beginning that ends amid the headers is of no use', () => {
  const { calls, element } = beginPicture(80);
  takeEarlyAnswer(address);
  const buffer = takeEarlyMediaSource(element)!.createBuffer('video/mp4');
  buffer.append(readFile(0, 60), true, 0);
  buffer.append(readFile(100, 150), false, 100);
  expect(calls).toEqual(['end', 'abort', '60 from 0', '50 from 100']);
});

test('who asks for other media, or plays in another element, begins anew', () => {
  const { calls, element } = beginPicture();
  expect(takeEarlyAnswer(`${address}0`)).toBeUndefined();
  expect(takeEarlyMediaSource(element)).toBeUndefined();
  expect(calls).toEqual(['end']);

  beginPicture();
  takeEarlyAnswer(address);
  expect(takeEarlyMediaSource(document.createElement('video'))).toBeUndefined();
  expect(takeEarlyMediaSource(element)).toBeUndefined();
});
