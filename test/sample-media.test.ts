/*
 * Checks the local service's media by itself: a page of the service looks up a video's formats,
 * fetches two of them in pieces and feeds them to a `MediaSource`. The test hands `playFormats` to
 * the page, which returns the picture's height and the end of the buffer. The requests that the
 * service has recorded then show how the media was fetched.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});

afterAll(() => pages?.close());

test.each([
  ['zvSampleAll', '137', '140', 1080],
  ['zvSampleVp9', '247', '251', 720],
  ['zvLadderWide', '137', '140', 816],
  ['zvRealRates', '248', '251', 1080],
])('%s: formats %s and %s play through a media source', async (videoId, video, audio, height) => {
  const page = await pages.browser.newPage();
  // Opens an address of the service, so that the relative `fetch` in `playFormats` reaches it.
  await page.goto(`${pages.service.origin}/vi/${videoId}/default.jpg`);
  const played = await page.evaluate(playFormats, { videoId, itags: [video, audio] });
  await page.close();

  expect(played.height).toBe(height);
  expect(played.buffered).toBeGreaterThan(55);
  const ranges = pages.service.getRequests('media').filter(({ url }) => url.searchParams.get('itag') === video);
  expect(ranges.map(({ status }) => status)).toEqual(ranges.map(() => 200));
  // An empty list would pass the check above, so this one is needed too.
  expect(ranges.length).toBeGreaterThan(2);
});

/** Runs in the page. Plays two formats of the video with a `MediaSource`, without the player. */
async function playFormats({ videoId, itags }: { videoId: string; itags: string[] }) {
  const answer = await fetch(`/get_video_info?video_id=${videoId}`);
  const info = new URLSearchParams(await answer.text());
  const formats = info
    .get('adaptive_fmts')!
    .split(',')
    .map((text) => new URLSearchParams(text));
  const element = document.createElement('video');
  document.body.append(element);
  const source = new MediaSource();
  element.src = URL.createObjectURL(source);
  // Source buffers can be added only once the source is open.
  await new Promise((resolve) => source.addEventListener('sourceopen', resolve, { once: true }));

  const chosen = itags.map((itag) => formats.find((format) => format.get('itag') === itag)!);
  // Adds both buffers before any media: a browser may refuse another one after that.
  const buffers = chosen.map((format) => source.addSourceBuffer(format.get('type')!));
  await Promise.all(
    chosen.map(async (format, i) => {
      const length = Number(format.get('clen'));
      // Gives at most four pieces. A length of 10 makes steps of 3: 0-2, 3-5, 6-8 and 9-9.
      const step = Math.ceil(length / 4);
      for (let start = 0; start < length; start += step) {
        const range = `${start}-${Math.min(start + step, length) - 1}`;
        const response = await fetch(`${format.get('url')}&range=${range}&rn=1&rbuf=0`, { credentials: 'include' });
        const buffer = buffers[i]!;
        buffer.appendBuffer(await response.arrayBuffer());
        // `appendBuffer` throws while the buffer is still updating.
        await new Promise((resolve) => buffer.addEventListener('updateend', resolve, { once: true }));
      }
    }),
  );

  element.currentTime = 30;
  await element.play();
  const start = element.currentTime;
  while (element.currentTime < start + 0.5) {
    await new Promise((resolve) => element.addEventListener('timeupdate', resolve, { once: true }));
  }
  return { height: element.videoHeight, buffered: element.buffered.end(0) };
}
