/*
 * Checks how a picture that was begun early is handed over to the player: its pending answer, its
 * media source and its partly filled buffer. Each test stores a fake picture with `beginPicture`,
 * mostly takes the answer with `take`, then the media source for the same element, and appends
 * pieces of the file. The fake logs its calls in `calls`, so the expected lists show what reached
 * the real source buffer and in which order.
 */
import { expect, test } from 'vitest';
import { type EarlyPicture, setEarlyPicture, takeEarlyAnswer, takeEarlyMediaSource } from './early-picture';
import type { MediaSourceBuffer } from './source-buffers';

const address = 'https://r1.media.test/videoplayback?expire=1&itag=137&lmt=5&signature=a&cpn=n&range=0-299';

/** Creates an early picture whose buffer has the first `appended` bytes of a file. 100 of them are headers. */
function beginPicture(appended = 200) {
  const calls: string[] = [];
  const buffer = Object.assign(new EventTarget(), {
    abort: () => calls.push('abort'),
    // Logs the length and the first byte. Since `append` gives each byte its position as value,
    // "40 from 200" means the bytes 200 to 239.
    appendBuffer: (data: Uint8Array) => calls.push(`${data.length} from ${data[0]}`),
  }) as unknown as SourceBuffer;
  const picture = {
    element: document.createElement('video'),
    mediaSource: Object.assign(new EventTarget(), { readyState: 'open' }) as unknown as MediaSource,
    answers: new Map([[address, { sentTime: 1, response: Promise.resolve(new Response('media')) }]]),
    files: [{ buffer, formatId: '137', appended, headerBytes: 100 }],
    end: async () => calls.push('end'),
  } satisfies EarlyPicture;
  setEarlyPicture(picture);
  // The copy is shallow, so a test that changes `files[0].buffer` or `mediaSource` changes the
  // stored picture too.
  return { calls, ...picture };
}

const request = { onSent() {}, getOtherUrl: () => '', onOtherHost() {} };
const take = (url: string) => takeEarlyAnswer(url, request, () => true);

/** Appends the bytes from `start` to `end` of a file. Each byte's value is its position there. */
function append(buffer: Pick<MediaSourceBuffer, 'append'>, start: number, end: number, formatId = '137'): void {
  // A byte holds at most 255, so `end` must not exceed 256, or the values would wrap and the log
  // would show wrong positions.
  const bytes = Uint8Array.from({ length: end - start }, (_, i) => start + i);
  buffer.append(bytes, !start, { formatId, position: start });
}

// The buffer already has the bytes up to 200, and media starts at 100. Pieces that go on without a
// gap from 100 are dropped up to 200: of 100 to 240, only 40 bytes are appended. A piece that
// starts elsewhere, such as 120, or after a gap, as 160 after 150, causes one `abort`, and from
// then on everything is appended whole, even below 200.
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
  expect(take(address)?.sentTime).toBe(1);
  const buffer = takeEarlyMediaSource(begun.element)!.createBuffer('video/mp4');
  append(buffer, 0, 60);
  for (const [start, end] of pieces) append(buffer, start, end);
  expect(begun.calls).toEqual(['end', ...calls]);
});

// 80 bytes don't complete the 100 bytes of headers, and 135 isn't the format of the begun file. In
// both cases the buffer is aborted and gets the file again from byte 0, headers included.
test.each([
  { beginning: 'that ends amid the headers', appended: 80, formatId: '137' },
  { beginning: 'of a format that the network turned out not to carry', appended: 200, formatId: '135' },
])('a beginning $beginning is of no use', ({ appended, formatId }) => {
  const { calls, element } = beginPicture(appended);
  take(address);
  const buffer = takeEarlyMediaSource(element)!.createBuffer('video/mp4');
  append(buffer, 0, 60, formatId);
  append(buffer, 100, 150, formatId);
  expect(calls).toEqual(['end', 'abort', '60 from 0', '50 from 100']);
});

test('what a full buffer refuses comes again, and goes on where the begun file ends', () => {
  const { calls, element, files } = beginPicture();
  take(address);
  const buffer = takeEarlyMediaSource(element)!.createBuffer('video/mp4');
  append(buffer, 0, 60);
  const { appendBuffer } = files[0].buffer;
  files[0].buffer.appendBuffer = () => {
    throw new DOMException('', 'QuotaExceededError');
  };
  // The failed append must not count as progress. The same piece comes again and still yields only
  // the 40 bytes from 200, without an `abort`.
  expect(() => append(buffer, 100, 240)).toThrow();
  files[0].buffer.appendBuffer = appendBuffer;
  append(buffer, 100, 240);
  expect(calls).toEqual(['end', '40 from 200']);
});

test('goes back to what browsers have thrown away, though all media had come', () => {
  const { element, mediaSource, files } = beginPicture();
  take(address);
  const buffer = takeEarlyMediaSource(element)!.createBuffer('video/mp4');
  // Browsers allow `abort` on a source buffer only while its media source is open. The piece
  // starts at 150 and not at 100, which calls for a new start, and the error of `abort` must not
  // reach the caller.
  Object.assign(mediaSource, { readyState: 'ended' });
  files[0].buffer.abort = () => {
    throw new DOMException('', 'InvalidStateError');
  };
  expect(() => append(buffer, 150, 200)).not.toThrow();
});

// Format, file version, playback and byte range must agree. Server, signature, expiry, order and
// the path form of the parameters may differ.
test.each([
  [
    'at an address that was signed later',
    'https://r1.media.test/v?expire=2&itag=137&lmt=5&signature=b&cpn=n&range=0-299',
    true,
  ],
  ['of another server, in another order', 'https://r2.media.test/v/lmt/5/itag/137/ip/9?cpn=n&range=0-299&rn=4', true],
  ['in another format', address.replace('137', '136'), false],
  ['of a newer file', address.replace('lmt=5', 'lmt=6'), false],
  ['for another playback', address.replace('cpn=n', 'cpn=m'), false],
  ['from another byte on', address.replace('0-299', '100-299'), false],
])('who asks for the media %s', (_, url, isSame) => {
  beginPicture();
  expect(Boolean(take(url))).toBe(isSame);
  // An answer can be taken only once. If the other address got it, nothing is left for the
  // original one; if not, it's still there.
  expect(Boolean(take(address))).toBe(!isSame);
});

test('who asks for other media, or plays in another element, begins anew', () => {
  const { calls, element } = beginPicture();
  // The added digit turns the range into 0-2990, so the end of the range counts as well.
  expect(take(`${address}0`)).toBeUndefined();
  expect(takeEarlyMediaSource(element)).toBeUndefined();
  expect(calls).toEqual(['end']);

  beginPicture();
  take(address);
  expect(takeEarlyMediaSource(document.createElement('video'))).toBeUndefined();
  // The attempt with the wrong element has used up the picture, so even its own element gets
  // nothing afterwards.
  expect(takeEarlyMediaSource(element)).toBeUndefined();
});
