/*
 * Tests the player core without an embed page: a bare document holds one element, and the script
 * is added by hand. `beforeAll` also adds helpers to the page, which the tests reach through
 * expressions evaluated there: `play` creates a player and waits until it runs, `root` finds its
 * element, and `timers` holds what is still pending. All tests share this one page and create
 * their players in the same element, so they must run one after another.
 */
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { sampleVideoId } from '../service';
import { playerFolder } from '../tools/build.mjs';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;
/**
 * Stays open for the whole file. The helpers are top-level constants of the page, so adding them a
 * second time would be an error.
 */
let page: Page;

beforeAll(async () => {
  pages = await openLocalPages();
  page = await pages.browser.newPage();
  // Opens any page of the service. The player only needs the page's origin, and the test replaces its content.
  await page.goto(`${pages.service.origin}/vi/${sampleVideoId}/default.jpg`);
  // The address has no origin and is resolved against the page opened above.
  await page.addScriptTag({ url: `/zvs/jsbin/${playerFolder}/base.js` });
  // A timeout leaves `timers` when it fires or is cleared, an interval only when it is cleared.
  // The wrapped functions call back without arguments. `play` resolves at a position of 0.05
  // seconds, and its list of states keeps growing after that.
  const content = `
    document.body.innerHTML = '<div id="player" style="width: 640px; height: 360px"></div>';
    // The timers that are still running.
    const timers = new Set();
    for (const kind of ['Timeout', 'Interval']) {
      const [set, clear] = [window['set' + kind], window['clear' + kind]];
      window['set' + kind] = (callback, delay) => {
        const handle = set(() => {
          if (kind === 'Timeout') timers.delete(handle);
          callback();
        }, delay);
        timers.add(handle);
        return handle;
      };
      window['clear' + kind] = (handle) => clear(handle, timers.delete(handle));
    }
    const root = () => document.querySelector('.html5-video-player');
    const sleep = (ms) => new Promise((resolve) => setTimeout(resolve, ms));
    const play = async (fflags = '') => {
      const args = { el: 'embedded', is_embed: '1', rel: '0', controls: '0', video_id: '${sampleVideoId}', autoplay: '1' };
      zv.player.Application.create('player', { args: { ...args, fflags } });
      const states = [];
      root().addEventListener('onStateChange', (state) => states.push(state));
      while (root().getCurrentTime() < 0.05) await sleep(20);
      return states;
    };`;
  await page.addScriptTag({ content });
});

afterAll(() => pages?.close());

test('the create function plays a video, and the host follows it', async () => {
  // `pop` takes the latest state, so whatever came before it, the host must have heard last that
  // the video plays.
  expect(await page.evaluate('play().then((states) => states.pop())')).toBe(1);
  const answers = '[root().getPlayerState(), Math.round(root().getDuration()), root().getVideoData().video_id]';
  expect(await page.evaluate(answers)).toEqual([1, 60, sampleVideoId]);
});

test.each(['element', 'source', 'element source'])(
  'the offset of a media view changes neither length nor time: %s',
  async (views) => {
    // `element source` gives two flags,
    // `&html5_use_media_element_view=true&html5_use_media_source_view=true`, which are appended to
    // the offset.
    const flags = views.split(' ').map((view) => `&html5_use_media_${view}_view=true`);
    await page.evaluate(`play('html5_view_offset=10${flags.join('')}')`);
    // An offset of 10 that showed through would move the length away from 60 and lift the time to
    // 10 or more. Playback has only just begun, so a time below 9 tells the two cases apart.
    expect(await page.evaluate('[Math.round(root().getDuration()), root().getCurrentTime() < 9]')).toEqual([60, true]);
  },
);

test('the API answers as the playback stands', async () => {
  const levels = ['hd1440', 'hd1080', 'hd720', 'large', 'medium', 'small', 'tiny', 'auto'];
  const title = 'Clock, colours & tones';
  // Each row holds an expression and its answers after each of the four commands below: column `i
  // + 1` belongs to command `i`. The first row is also what the loop waits for, so it must stay
  // first.
  const answers: [expression: string, cued: unknown, playing: unknown, ended: unknown, stopped: unknown][] = [
    ['api.getPlayerState()', 5, 1, 0, 5],
    ['Math.floor(api.getCurrentTime())', 30, 30, 60, 0],
    ['Math.floor(api.getMediaReferenceTime())', 30, 30, 60, 0],
    ['Math.floor(api.getDuration())', 0, 60, 60, 0],
    ['api.getVideoLoadedFraction() > 0.5', false, true, true, false],
    ['api.getPlaybackRate()', 1, 1.25, 1.25, 1.25],
    ['api.getAvailableQualityLevels()', [], levels, levels, []],
    ['api.getAvailableQualityLevels().includes(api.getPlaybackQuality())', false, true, true, false],
    ['api.getVideoData().title', '', title, title, ''],
    ['new URL(api.getVideoUrl()).searchParams.get("t")', '30', '30', '60', null],
    ['Math.floor(api.getUpdatedConfigurationData().args.start)', 30, 30, 60, Number.NaN],
    ['api.getProgressState().allowSeeking', false, true, true, false],
    ['api.getProgressState().seekableEnd', 0, 60, 60, 0],
    ['api.getStoryboardFrameIndex(20, 0)', -1, 10, 10, -1],
    ['api.getAvailableAudioTracks().length', 0, 1, 1, 0],
  ];
  // All four act on the same player, each on what the one before has left. The rate of 1.3 is
  // answered as 1.25 and outlasts the stop, while the seek to 59.5 runs on to the end at 60.
  const commands = [
    `api.cueVideoById('${sampleVideoId}', 30)`,
    'api.setPlaybackRate(1.3), api.playVideo()',
    'api.seekTo(59.5)',
    'api.stopVideo()',
  ];
  const args = "{ el: 'embedded', is_embed: '1', loaderUrl: 'https://www.zuvio.com/' }";
  // `void` drops the created object, which `evaluate` would otherwise try to hand back to the
  // test.
  await page.evaluate(`void zv.player.Application.create('player', { args: ${args} })`);
  for (const [i, command] of commands.entries()) {
    // Once the state is reached, all expressions are read without a pause in between, so the
    // answers belong to one moment.
    const found = await page.evaluate(`(async () => {
      const api = root();
      ${command};
      while (api.getPlayerState() !== ${answers[0][i + 1]}) await sleep(10);
      return [${answers.map(([expression]) => expression)}];
    })()`);
    // `command` names the failing step. `toEqual` takes `NaN` as equal to itself, which the row of
    // the start time needs.
    expect(found, command).toEqual(answers.map((row) => row[i + 1]));
  }
});

test('who pauses a video as soon as it is loaded sees where it will go on', async () => {
  // Loading and pausing happen in the same turn, before the new video can have begun.
  const found = await page.evaluate(`(async () => {
    await play();
    root().loadVideoById('${sampleVideoId}', 40);
    root().pauseVideo();
    while (root().getPlayerState() !== 2) await sleep(10);
    const { paused, currentTime, readyState } = root().querySelector('video');
    return [paused, currentTime, readyState > 1];
  })()`);
  // The position must be exactly 40, and a `readyState` above 1 means that the browser has a
  // picture to show there.
  expect(found).toEqual([true, 40, true]);
});

test('after a seek to the end, the host is told that time', async () => {
  // `told` keeps the last time reported. The 300 ms after the end leave room for a late report,
  // which would overwrite it.
  const found = await page.evaluate(`(async () => {
    await play();
    let told = 0;
    root().addEventListener('onVideoProgress', (time) => (told = time));
    root().seekTo(root().getDuration(), true);
    while (root().getPlayerState() !== 0) await sleep(10);
    await sleep(300);
    return Math.floor(told);
  })()`);
  expect(found).toBe(60);
});

test('players that come and go leave nothing behind', async () => {
  const client = await page.context().newCDPSession(page);
  await client.send('Performance.enable');
  // Returns a handle to an object in the page, not its value, because the commands below work on
  // handles.
  const getId = async (expression: string) => (await client.send('Runtime.evaluate', { expression })).result.objectId!;
  const countLiving = async (type: string) => {
    // This command removes unused objects from memory before it counts.
    const found = await client.send('Runtime.queryObjects', { prototypeObjectId: await getId(`${type}.prototype`) });
    const { objectId } = found.objects;
    // `this` is the list that the browser has found. Only its length is brought over.
    const functionDeclaration = 'function () { return this.length; }';
    const { result } = await client.send('Runtime.callFunctionOn', { objectId, functionDeclaration });
    // Releases the list of the found objects, because the list would keep them in memory.
    await client.send('Runtime.releaseObject', { objectId: objectId! });
    return result.value;
  };
  // Players follow each other in the same element, and only the last is destroyed by a call. So
  // both ways of leaving are covered: being replaced and being destroyed.
  const playAndLeave = (players: number) =>
    page.evaluate(`(async () => {
      for (let i = 0; i < ${players}; i++) {
        await play();
        // This call causes an error. The page stores the error for its logger, which must not keep the player in
        // memory.
        root().handleExternalCall('getVideoUrl', ['javascript:']);
      }
      root().destroy();
    })()`);
  const countRemains = async () => {
    const [elements, mediaSources] = [await countLiving('HTMLDivElement'), await countLiving('MediaSource')];
    const { metrics } = await client.send('Performance.getMetrics');
    const listeners = metrics.find(({ name }) => name === 'JSEventListeners')!.value;
    return { elements, mediaSources, listeners, timers: await page.evaluate('timers.size') };
  };
  // After a player is gone, only the page's own element may be left in memory. If anything still refers to the player,
  // its root element is also left.
  await playAndLeave(1);
  // `listeners` is left out here, because the page's own number is not known beforehand.
  await expect.poll(countRemains).toMatchObject({ elements: 1, mediaSources: 0, timers: 0 });
  // Taken after one player has come and gone, so that what the page sets up once is included. Five
  // more must then lead to exactly the same numbers.
  const first = await countRemains();
  await playAndLeave(5);
  await expect.poll(countRemains).toEqual(first);
});

test('a replay shows its picture, though the browser has kept hardly a frame of the beginning', async () => {
  // Wraps `addSourceBuffer` while the player starts, to get hold of its buffers, and then restores
  // it. After the end it removes 0.02 to 59 seconds from each. The final loop reads the times of
  // frames really shown: 0 or 59.9 keeps it waiting, 1.2 ends it.
  const script = `(async () => {
    const buffers = [];
    const { addSourceBuffer } = MediaSource.prototype;
    MediaSource.prototype.addSourceBuffer = function (type) {
      buffers.push(addSourceBuffer.call(this, type));
      return buffers[buffers.length - 1];
    };
    await play();
    MediaSource.prototype.addSourceBuffer = addSourceBuffer;
    root().seekTo(59.5, true);
    while (root().getPlayerState() !== 0) await sleep(50);
    for (const buffer of buffers) buffer.remove(0.02, 59);
    await sleep(200);
    root().playVideo();
    const video = root().querySelector('video');
    const getPictureTime = () =>
      new Promise((resolve) => video.requestVideoFrameCallback((now, { mediaTime }) => resolve(mediaTime)));
    for (let time = 0; time < 1 || time > 50; ) time = await getPictureTime();
  })()`;
  // Needs no `expect`: if no new picture appears, the script never ends and the test runs out of
  // time.
  await page.evaluate(script);
});
