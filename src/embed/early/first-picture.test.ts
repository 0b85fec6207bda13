/*
 * Checks when a video's first picture may show ahead of the player, and when it stays or is
 * dropped. The tests replace `fetch` and judge the outcome mostly by the number of video elements
 * in the document. Answers about a video are plain event targets with a text, on which `loadend`
 * is fired by hand once the code listens. Globals, timers and the early element outlive a test, so
 * they are reset after each one.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { pageWindow } from '../../base/page/page-globals';
import { takeEarlyElement } from '../../media/early-picture';
import type { FirstMedia } from './first-media';
import { mayShowPictureEarly, readFirstMedia, reviewEarlyPicture, showPictureEarly } from './first-picture';

/**
 * `showPictureEarly` refuses a format without `clen`, so a length must be given, though no test
 * sends that many bytes.
 */
const describe = (type: string) => ({
  ...{ itag: 1, type, url: 'https://r1.zuviovideo.com/v?id=1', bitrate: 1000, clen: 999, init: '0-49', index: '50-99' },
});
/**
 * Stands first among the pictures, so `showPictureEarly` has to pass over it to the next format.
 */
const unknown = describe('video/mp4; codecs="new1"');
const first: FirstMedia = {
  seconds: 60,
  pictures: [unknown, describe('video/mp4; codecs="avc1.640028"')],
  // In some addresses, all parameters are in the path.
  sounds: [{ ...describe('audio/mp4; codecs="mp4a.40.2"'), url: 'https://r1.zuviovideo.com/v/id/1' }],
};

afterEach(() => {
  // An element left over here would be counted by the next test.
  takeEarlyElement();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.useRealTimers();
  delete pageWindow.presetting_video_quality;
});

test.each([
  { args: { autoplay: '1' }, isPossible: true },
  { args: {}, isPossible: false },
  { args: { autoplay: '1', is_html5_mobile_device: '1' }, isPossible: false },
])('only a video that starts by itself shows early: $args', ({ args, isPossible }) => {
  // Without a preset quality, the first case would fail too, whatever its arguments are.
  pageWindow.presetting_video_quality = 'hd1080';
  expect(mayShowPictureEarly(args)).toBe(isPossible);
});

test.each([
  { state: 'a plain video', media: first, answer: 'status=ok', requests: 2, pictures: 1 },
  { state: 'an ad that the page knew nothing of', media: first, answer: 'ad_module=1', requests: 2, pictures: 0 },
  { state: 'a refusal', media: first, answer: 'status=fail', requests: 2, pictures: 0 },
  { state: 'a token, with which the player asks', media: first, requests: 2, pictures: 0 },
  {
    state: 'a file of unknown length',
    media: { ...first, sounds: [{ ...first.sounds[0], clen: Number.NaN }] },
    requests: 0,
    pictures: 0,
  },
  { state: 'a codec that is unknown here', media: { ...first, pictures: [unknown] }, requests: 0, pictures: 0 },
])('$state: $requests early requests, and $pictures pictures stay', async ({ media, answer, requests, pictures }) => {
  const send = vi.fn((_url: string) => new Promise(() => {}));
  vi.stubGlobal('fetch', send);
  const playerStart = showPictureEarly(media, {}, 'nonce');
  // Picture and sound take one request each but share one element, so 2 requests mean 1 element.
  expect(document.querySelectorAll('video').length).toBe(requests / 2);
  await playerStart;
  const info = answer && (Object.assign(new EventTarget(), { responseText: answer }) as unknown as XMLHttpRequest);
  // Must come before `loadend` is fired: the review adds its listener during this call, and would
  // wait forever for an event that has passed.
  const isReviewed = reviewEarlyPicture(info || undefined);
  if (info) info.dispatchEvent(new Event('loadend'));
  await isReviewed;
  // Covers the sound too, whose address has no query of its own.
  expect(send.mock.calls.every(([url]) => new URL(url).searchParams.has('range'))).toBe(true);
  expect([send.mock.calls.length, document.querySelectorAll('video').length]).toEqual([requests, pictures]);
});

/**
 * The format needs 125 bytes per second, about 19 within the measured time. The picture shows if a third of these bytes
 * has arrived.
 */
test.each([
  { bytes: 5, type: 'video/mp4', pictures: 0 },
  { bytes: 7, type: 'video/mp4', pictures: 1 },
  // The text contains the address of another server, from which the player gets the media.
  { bytes: 5, type: 'text/plain', pictures: 1 },
])('of a network that brings $bytes bytes of $type at once, $pictures pictures stay', async (network) => {
  const headers = { 'content-type': network.type };
  // Within 150 ms, 7 bytes give a speed of 1000 * 7 / (125 * 150), about 0.37, and 5 bytes about
  // 0.27.
  const start = (body: ReadableStreamDefaultController) => body.enqueue(new Uint8Array(network.bytes));
  // Each request needs its own response, because a body can be read only once.
  vi.stubGlobal('fetch', async () => new Response(new ReadableStream({ start }), { headers }));
  showPictureEarly(first, {}, 'nonce');
  expect(document.querySelectorAll('video').length).toBe(1);
  // The count is already 1, so polling alone would succeed at once. After 300 ms, `stopIfSlow` has
  // judged the speed, and a dropped picture would be noticed.
  if (network.pictures) await new Promise((resolve) => setTimeout(resolve, 300));
  await expect.poll(() => document.querySelectorAll('video').length).toBe(network.pictures);
});

test('the player waits for a picture whose media is coming, on a slow phone for a second at most', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'performance'] });
  const { isTypeSupported } = MediaSource;
  vi.spyOn(MediaSource, 'isTypeSupported').mockImplementation((type) => {
    // Two picture types and one sound type are checked, which takes at least 45 ms. Times 15, that
    // makes a patience of at least 675 ms.
    vi.advanceTimersByTime(15);
    return isTypeSupported.call(MediaSource, type);
  });
  const headers = { 'content-type': 'video/mp4' };
  let isFree = false;
  await new Promise<void>((resolve) => {
    const pull = (body: ReadableStreamDefaultController) => {
      body.enqueue(new Uint8Array(7));
      resolve();
      // While this promise is pending, the stream doesn't call `pull` again.
      return new Promise<void>(() => {});
    };
    // With a mark of 0, `pull` runs only once somebody reads, so the clock moves on only after the
    // media is being read.
    vi.stubGlobal('fetch', async () => new Response(new ReadableStream({ pull }, { highWaterMark: 0 }), { headers }));
    showPictureEarly(first, {}, 'nonce')!.then(() => {
      isFree = true;
    });
  });
  // With a patience of 675 ms, the first wait is over by now. As media is coming, a second one
  // follows, cut to the 325 ms that remain of the second.
  await vi.advanceTimersByTimeAsync(900);
  expect(isFree).toBe(false);
  await vi.advanceTimersByTimeAsync(100);
  expect(isFree).toBe(true);
});

test('the answer about a video tells where its first media lies, unless something else comes first', async () => {
  pageWindow.presetting_video_quality = 'hd1080';
  const toText = (format: object) => String(new URLSearchParams(format as Record<string, string>));
  // `URLSearchParams` escapes commas inside values, so a bare comma can separate the formats.
  const formats = [{ ...first.pictures[1], size: '1920x1080' }, ...first.sounds].map(toText).join();
  const read = (more: string) => {
    const responseText = `adaptive_fmts=${encodeURIComponent(formats)}${more}`;
    const info = Object.assign(new EventTarget(), { responseText }) as unknown as XMLHttpRequest;
    const reading = readFirstMedia(info);
    info.dispatchEvent(new Event('loadend'));
    return reading;
  };
  // The numbers of a format stay texts, while the length of the video is converted.
  expect(await read('&length_seconds=60')).toMatchObject({
    seconds: 60,
    pictures: [{ clen: '999' }],
    sounds: [{ bitrate: '1000' }],
  });
  expect(await read('&ad_module=1')).toBeUndefined();
  // The answer may have been cut short inside the formats.
  expect(await read('')).toBeUndefined();
});

test('no early request goes to an address that could send the browser anywhere', () => {
  const fetch = vi.fn();
  vi.stubGlobal('fetch', fetch);
  const url = 'https://sandbox.norbixcontent.com/./url?id=1';
  // Only the pictures get the other address. One refused format is enough to prevent both
  // requests.
  const pictures = first.pictures.map((format) => ({ ...format, url }));
  expect(showPictureEarly({ ...first, pictures }, {}, 'nonce')).toBeUndefined();
  expect(fetch).not.toHaveBeenCalled();
});
