/*
 * Plays a damaged copy of the sample clip in an embedded player, and checks that playback gets to
 * the end and that the embedding page hears the right states. The setup writes the copy into a
 * temporary folder, which the service then serves instead of the sample. The tests run at the same
 * time on one service and one browser. Each has its own page, and takes `expect` and
 * `onTestFinished` from its own context, so that results and cleanup belong to the right test.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { projectDir } from '../tools/build.mjs';
import { type LocalPages, openLocalPages } from './local-pages';
import { copyClip, declareLengths, type Move, shortenMp4 } from './move-media';

/**
 * Describes a clip whose sound and picture both begin late. After that, there is a hole in the sound, one in the
 * picture, and one in both. Segments last 4 seconds.
 */
const late: Move = { fromSegment: 0, seconds: 1.4 };
/**
 * Moves add up, because each one shifts all later segments. The sound is 1.4 seconds late in
 * segment 0, 1.9 from segment 1 and 2.5 from segment 3. The picture reaches 1.9 only in segment 2.
 * So the sound has a hole from 5.4 to 5.9, the picture from 9.4 to 9.9, and both from 13.9 to
 * 14.5.
 */
const soundMoves: Move[] = [late, { fromSegment: 1, seconds: 0.5 }, { fromSegment: 3, seconds: 0.6 }];
const pictureMoves: Move[] = [late, { fromSegment: 2, seconds: 0.5 }, { fromSegment: 3, seconds: 0.6 }];

let pages: LocalPages;
const folder = mkdtempSync(path.join(tmpdir(), 'zuvio-clip-'));

beforeAll(async () => {
  copyClip(path.join(projectDir, 'service/media'), folder, {
    '136.mp4': pictureMoves,
    '140.mp4': soundMoves,
    '247.webm': pictureMoves,
    '251.webm': soundMoves,
  });
  // This picture begins at second 3 and, after two segments of 4 seconds, ends at second 11. The
  // lengths are declared afterwards, because `declareLengths` reads the final file sizes.
  shortenMp4(path.join(folder, '134.mp4'), 3, 2);
  declareLengths(folder);
  pages = await openLocalPages(folder);
});
afterAll(async () => {
  await pages?.close();
  // Removes the links to the sample, but not the files that they point to.
  rmSync(folder, { recursive: true });
});

/**
 * Runs in the page. Records what the phone app is told, and can remove buffered media, as browsers do when memory is
 * short.
 */
const pageScript = (unsupported: string) => `
  window.heard = [];
  window.injectedObject = new Proxy({}, { get: (_, name) => (value) => heard.push([name, value]) });
  const { isTypeSupported } = MediaSource;
  MediaSource.isTypeSupported = (type) => !type.includes('${unsupported}') && isTypeSupported(type);
  const buffers = [];
  const { addSourceBuffer } = MediaSource.prototype;
  MediaSource.prototype.addSourceBuffer = function (type) {
    buffers.push(addSourceBuffer.call(this, type));
    return buffers[buffers.length - 1];
  };
  const throwAway = (buffer) => (buffer.updating ? setTimeout(throwAway, 5, buffer) : buffer.remove(0, Infinity));
  window.throwMediaAway = () => buffers.forEach(throwAway);
`;

test.concurrent.for([
  ['MP4', 'webm'],
  ['WebM', 'mp4'],
])(
  'late beginnings, holes and lost media stop nothing, and the app hears the truth: %s',
  async ([_, unsupported], { expect, onTestFinished }) => {
    const page = await pages.browser.newPage();
    onTestFinished(() => page.close());
    // The script runs in the page and also in its iframe, before their own scripts. Each gets its
    // own variables: the states are read from `heard` in the page, while `throwMediaAway` must be
    // called in the frame, where the player's buffers are.
    await page.addInitScript(pageScript(unsupported!));
    await page.goto(`${pages.host.origin}/test?quality=hd720`);
    const frame = (await (await page.waitForSelector('iframe')).contentFrame())!;
    const playTo = (seconds: number) =>
      frame.waitForFunction(`document.querySelector('video')?.currentTime > ${seconds}`);
    const readStates = () => page.evaluate('heard.filter(([name]) => /State/.test(name)).map(([, state]) => state)');

    await playTo(17);
    // Second 17 lies behind all three holes, the last of which ends at 14.5. Crossing them must
    // not add any state to these two.
    expect(await readStates()).toEqual([3, 1]);
    expect(await frame.evaluate("document.querySelector('video').videoHeight")).toBe(720);

    // Media is lost twice: here during playback, and below while the video is paused. Both times
    // the player has to load it again to get on.
    await frame.evaluate('throwMediaAway()');
    await playTo(19);
    const call = (command: string) => frame.evaluate(`document.querySelector('.html5-video-player').${command}`);
    await call('pauseVideo()');
    await frame.evaluate('throwMediaAway()');
    await call('playVideo()');
    await playTo(20);
    await call('seekTo(59, true)');
    await expect.poll(async () => ((await readStates()) as number[]).at(-1)).toBe(0);
    // The last segments come 2.5 seconds late, so the end of the media is also later than the
    // index says. Playback must not stop before it.
    expect(await frame.evaluate("document.querySelector('video').currentTime")).toBeGreaterThan(62);
  },
);

test.concurrent('a picture that begins late and ends early stops nothing, wherever playback is sent', async ({
  expect,
  onTestFinished,
}) => {
  const page = await pages.browser.newPage();
  onTestFinished(() => page.close());
  await page.addInitScript(pageScript('webm'));
  await page.goto(`${pages.host.origin}/test?quality=medium`);
  const frame = (await (await page.waitForSelector('iframe')).contentFrame())!;
  const playFrom = async (seconds: number, to: number) => {
    await frame.evaluate(`document.querySelector('.html5-video-player').seekTo(${seconds}, true)`);
    // Accepts only positions close to `to`. A plain "greater than" would also be content if the
    // player skipped far ahead.
    await frame.waitForFunction(`Math.abs(document.querySelector('video').currentTime - ${to}) < 0.5`);
  };
  await frame.waitForFunction("document.querySelector('video')?.currentTime > 3");
  expect(await frame.evaluate("document.querySelector('video').videoHeight")).toBe(360);
  // The four seeks land before the picture begins, shortly before it ends at second 11, far behind
  // its end, and close to the end of the clip.
  await playFrom(1, 4);
  await playFrom(10, 12);
  await playFrom(40, 41);
  await playFrom(59, 60);
  const readStates = () => page.evaluate('heard.filter(([name]) => /State/.test(name)).map(([, state]) => state)');
  // Keeps only the states that are 0, the one that the other test expects last. It must come once,
  // at the end of the clip, and not when the picture runs out.
  await expect.poll(async () => ((await readStates()) as number[]).filter((state) => !state)).toEqual([0]);
});
