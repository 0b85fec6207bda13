/*
 * Runs the built player in a real browser page against a local service and checks the events it
 * publishes, the state of its video element and the requests the service receives. Build, browser
 * and service are made once and shared by the tests, while `openPlayer` gives a test its own page.
 * The service object lives in the test process, so tests change its faults and its live source
 * directly; the player is reached only through script text sent to the page. Tests usually wait
 * with `playsFrom`, then read and empty the event log with `takeLog`. What a test changes on the
 * service has to be undone in `afterEach`.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Browser, Page } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { LocalService } from '../service';
import type { Fault } from '../service/faults';
import { buildPlayer, playerFolder, projectDir } from '../tools/build.mjs';
import { expireAddresses } from './expired-addresses';
import { launchBrowser } from './launch-browser';
import { stopPageTime } from './page-time';

/**
 * `mkdtempSync` adds random characters to the prefix, so parallel runs never build into the same
 * folder.
 */
const buildDir = mkdtempSync(path.join(tmpdir(), 'zuvio-video-player-'));
const service = new LocalService({ projectDir, buildDir, playerFolder });
let browser: Browser;
/**
 * Set by `openPlayer` and closed in `afterEach`. A second `openPlayer` in one test would leave the
 * first page open until the browser closes.
 */
let page: Page;

beforeAll(async () => {
  // Has to come before the build, which is given the origin of the service.
  await service.listen();
  const settings = { outdir: buildDir, localService: service.origin, minify: false };
  // Launching and building don't depend on each other, so they run side by side. Only the first
  // result, the browser, is kept.
  [browser] = await Promise.all([
    launchBrowser(),
    buildPlayer(settings, path.join(projectDir, 'test/fixtures/player-page'), [
      path.join(projectDir, 'src/scripts/manifests'),
    ]),
  ]);
});

afterEach(async () => {
  // Closes the page, which would otherwise go on sending requests.
  await page.close();
  service.behave();
  // Tests set these to a moment such as `Date.now()`. Infinity lies behind every moment, so the
  // broadcast neither ends nor falls silent in the next test.
  service.liveSource.endTime = service.liveSource.silentTime = Number.POSITIVE_INFINITY;
  // Empties the array in place, so that the next test counts only its own requests.
  service.requests.length = 0;
});

afterAll(async () => {
  await Promise.all([browser.close(), service.close()]);
  // Comes last, because the service has been given this folder and must be closed first.
  rmSync(buildDir, { recursive: true });
});

/**
 * Opens a new page and loads the video in it, without waiting for playback. `withClock` is taken
 * out, and the other options go to the player as JSON: `{ withClock: true, fflags: '' }` becomes
 * `create({"fflags":""})`.
 */
async function openPlayer(
  videoId: string,
  { withClock = false, ...args }: { withClock?: boolean; fflags?: string; deviceHasDisplay?: string } = {},
): Promise<void> {
  page = await browser.newPage();
  // The clock must be stopped before the player's script runs, so that its timers depend on
  // `page.clock.runFor` from the start.
  if (withClock) await stopPageTime(page);
  // Gives the page the origin of the service, against which the relative script address below is
  // resolved.
  await page.goto(`${service.origin}/vi/zvSampleAll/default.jpg`);
  await page.addScriptTag({ url: '/zvs/jsbin/base.js' });
  await page.evaluate(`playerPage.create(${JSON.stringify(args)})`);
  // The id is put between single quotes as it is, so it must not contain one.
  await page.evaluate(`playerPage.load({ video_id: '${videoId}' })`);
}

/**
 * Both conditions are needed: a seek can move `currentTime` before anything plays, and the time
 * alone can't tell a paused video from a running one. The flags must be exactly 8, so one further
 * bit keeps it waiting.
 */
const playsFrom = (seconds: number) =>
  page.waitForFunction(`playerPage.video.currentTime > ${seconds} && playerPage.player.states.state.flags === 8`);

/** Returns the events that the player has published since the last call. */
const takeLog = () => page.evaluate<string[]>('playerPage.log.splice(0)');

/**
 * Waits until playback has run 0.3 seconds beyond the target: `seek(5)` waits for more than 5.3.
 * It returns everything logged since the last `takeLog`, so a caller that compares the whole list
 * must empty the log first.
 */
async function seek(seconds: number): Promise<unknown> {
  await page.evaluate(`playerPage.player.seeking.seekTo(${seconds}, true)`);
  await playsFrom(seconds + 0.3);
  return takeLog();
}

const getReports = (name: string) =>
  service.getRequests('report').filter(({ url }) => url.pathname === `/api/stats/${name}`);

test.each(['', 'html5_new_seeking=true'])('plays, pauses, seeks, ends and plays again: %s', async (fflags) => {
  await openPlayer('zvSampleAll', { fflags });
  await playsFrom(0.3);
  expect(await takeLog()).toEqual(['newdata', 'dataloaded', 'playbackready', 'playing', 'playbackstarted']);

  await page.evaluate('playerPage.player.playback.pauseVideo()');
  await page.waitForFunction('playerPage.video.paused');
  await page.evaluate('playerPage.player.playback.playVideo()');
  await playsFrom(0.4);
  expect(await takeLog()).toEqual(['paused', 'playing']);

  expect(await seek(5)).toEqual(['seekto 5', 'buffering', 'playing']);
  // Waits for the end, not for playback: a busy machine may miss the two seconds in which the video plays.
  await page.evaluate('playerPage.player.seeking.seekTo(58, true)');
  // Unlike `playsFrom`, this state lasts, so a late look still finds it.
  await page.waitForFunction('playerPage.player.states.state.flags === 14');
  expect(await takeLog()).toEqual(['seekto 58', 'buffering', 'playing', 'ended']);
  await expect.poll(() => getReports('watchtime').length).toBe(1);
  // `st` is a comma-separated list. The pause may split the first stretch of playback, so starts
  // are rounded down and duplicates dropped: 0, 0.4, 5 and 58 would become 0, 5 and 58.
  const segmentStarts = getReports('watchtime')[0].url.searchParams.get('st')?.split(',');
  expect([...new Set(segmentStarts?.map((start) => Math.floor(Number(start))))]).toEqual([0, 5, 58]);

  await page.evaluate('playerPage.player.playback.playVideo()');
  await playsFrom(0.1);
  // `playsFrom(0.1)` would also hold near second 58. Only the upper bound shows that the video
  // began again at the start.
  expect(await page.evaluate('playerPage.video.currentTime')).toBeLessThan(5);

  await page.evaluate('playerPage.player.dispose()');
  expect(await page.evaluate('playerPage.video.currentSrc && playerPage.video.src')).toBe('');
  await expect.poll(() => getReports('watchtime').some(({ url }) => url.searchParams.has('final'))).toBe(true);
  // The numbers must count up from 1 in the order of arrival: three reports give 1, 2, 3. A lost,
  // repeated or overtaken report breaks the row.
  const sequence = getReports('qoe').map(({ url }) => Number(url.searchParams.get('seq')));
  expect(sequence).toEqual(sequence.map((_, i) => i + 1));
});

test.each(['', 'html5_new_seeking=true', 'html5_streaming_debug=true'])(
  'a live stream goes on at its head after a pause: %s',
  async (fflags) => {
    await openPlayer('zvLive', { fflags });
    await playsFrom(0.3);
    await page.evaluate('playerPage.player.playback.pauseVideo()');
    await page.waitForFunction('playerPage.video.paused');
    await takeLog();
    // Read while paused. Getting 0.3 seconds beyond this point proves that the player has fetched
    // new media and didn't just play what it had.
    const bufferedEnd = Number(await page.evaluate('playerPage.video.buffered.end(0)'));
    await page.evaluate('playerPage.player.playback.playVideo()');
    await playsFrom(bufferedEnd + 0.3);
    expect((await takeLog())[0]).toMatch(/^seekto/);
  },
);

test('a live stream that was paused for hours can go on at its head', async () => {
  await openPlayer('zvLiveManifest');
  await playsFrom(0.3);
  await page.evaluate('playerPage.player.playback.pauseVideo()');
  // Makes the broadcast three hours older at once, without waiting. `startTime` counts
  // milliseconds, `getTime()` seconds.
  service.liveSource.startTime -= 3 * 3_600_000;
  const head = service.liveSource.getTime() - 60;
  await page.evaluate('playerPage.player.playback.playVideo()');
  // The player must first learn how far the stream now reaches. A seek to Infinity before that
  // could end at the old head.
  await page.waitForFunction(`playerPage.player.seeking.getSeekableEnd() > ${head}`);
  await page.evaluate('playerPage.player.seeking.seekTo(Infinity, true)');
  await playsFrom(head);
});

test.each([
  ['', '1'],
  ['html5_new_seeking=true', '1'],
  // Simulates a device without a display, on which only the sound plays.
  ['', '0'],
])(
  'a stream that has been live for hours tells its own time: %s, display %s',
  async (seekingFlag, deviceHasDisplay) => {
    const { liveSource } = service;
    // Six hours are 21,600 seconds, so the stream stands well above the 18,000 awaited below. A
    // position counted from the moment of joining would not get there during the test.
    liveSource.startTime -= 6 * 3_600_000;
    const flags = ['manifestless_interpolate', 'shrink_live_timestamps', 'unrewrite_timestamps'];
    const fflags = [...flags.map((name) => `html5_${name}=true`), seekingFlag].join('&');
    await openPlayer('zvLive', { fflags, deviceHasDisplay });
    // Seconds by which the position told by the player lies behind the live time of the service. A
    // negative value would mean that the player claims to be ahead of the broadcast.
    const getDelay = async () =>
      liveSource.getTime() - (await page.evaluate<number>('playerPage.player.seeking.getCurrentTime()'));
    await playsFrom(18_000.3);
    expect(await getDelay()).toBeGreaterThan(0);
    expect(await getDelay()).toBeLessThan(60);

    await page.evaluate('playerPage.player.playback.stopVideo(true)');
    // Moves the head one minute on while the player is stopped. With an earlier delay of 10
    // seconds, going on at the old position would now give 70, so a delay below 60 shows that it
    // has rejoined at the head.
    liveSource.startTime -= 60_000;
    await page.evaluate('playerPage.player.playback.playVideo()');
    await playsFrom(18_050);
    expect(await getDelay()).toBeLessThan(60);
  },
);

test('goes on where it stood with a new media source', async () => {
  await openPlayer('zvSampleAll');
  await page.evaluate('playerPage.video.playbackRate = 4');
  await playsFrom(4.1);
  await page.evaluate('playerPage.player.resources.loader.publish("reattachrequired")');
  // A new source sets the element's time back to 0. The first time above 0 therefore tells where
  // playback goes on: barely above 0 if it started over, above 4 if the position was kept.
  await page.waitForFunction('playerPage.video.currentTime > 0');
  expect(await page.evaluate('playerPage.video.currentTime')).toBeGreaterThan(4);
});

test('a seek past the end that the page has named plays on', async () => {
  await openPlayer('zvSampleAll');
  await page.evaluate("playerPage.load({ video_id: 'zvSampleAll', end: '10' })");
  await playsFrom(0.3);
  // Drops the events of both loads, so that the list below holds those of the seek alone.
  await takeLog();
  expect(await seek(25)).toEqual(['seekto 25', 'buffering', 'playing']);
});

test('a format counts when the screen shows it, not when it is fetched', async () => {
  await openPlayer('zvSampleAll');
  await playsFrom(0.3);
  // `changes` and `readHeights` are assigned without a declaration, which makes them globals that
  // later `evaluate` calls can reach. `readHeights` returns three heights: the one the player
  // tells, the one of the format being fetched, and the one of the picture in the element.
  await page.evaluate(`
    changes = [];
    readHeights = ({ quality, videoData } = playerPage.player) =>
      [quality.shown.get(), videoData.videoFormat].map(({ video }) => video.height).concat(playerPage.video.videoHeight);
    playerPage.player.subscribe('internalvideoformatchange', () => changes.push(readHeights()));
    playerPage.player.quality.onLoaderConstraint('tiny');
  `);
  // The fetched format changes first, while the screen still shows what was buffered in the larger
  // one. Here the three heights must differ.
  await page.waitForFunction('readHeights()[1] === 144');
  const [told, , shown] = await page.evaluate<number[]>('readHeights()');
  expect(told).toBe(shown);
  expect(told).toBeGreaterThan(144);
  // Plays quickly through the rest of the larger format, after which the smaller one reaches the
  // screen.
  await page.evaluate('playerPage.video.playbackRate = 8');
  await page.waitForFunction('changes.length');
  // Exactly one event, and at its moment all three heights agree.
  expect(await page.evaluate('changes')).toEqual([[144, 144, 144]]);
});

test('on a slow network the sound never goes on without its picture', async () => {
  service.misbehave({ kind: 'media', bytesPerSecond: 60_000 });
  await openPlayer('zvSampleAll');
  await playsFrom(0.1);
  // Takes the end of the last buffered range of each kind. Both are read in one call, so neither
  // can grow between the two readings. Playback has begun before, so each buffer has at least one
  // range.
  const readEnds = `['audioBuffer', 'videoBuffer'].map((name) => {
    const buffered = playerPage.player.resources.loader.mediaSource[name].getBuffered();
    return buffered.end(buffered.length - 1);
  })`;
  const [audioEnd, videoEnd] = await page.evaluate<number[]>(readEnds);
  // The buffered sound may be longer than the picture by a few frames.
  expect(audioEnd).toBeLessThan(videoEnd! + 0.25);
});

test('the told time of a live stream runs with its picture, also where it returns to the head', async () => {
  await openPlayer('zvLive');
  await playsFrom(1);
  // The ingestion time that belongs to position 0. Both values must advance together: 1000 at
  // position 10 gives 990, and after a jump to position 30 the ingestion time must be 1020.
  const getStart = () =>
    page.evaluate<number>('playerPage.player.live.getLiveIngestionTime() - playerPage.player.seeking.getCurrentTime()');
  const start = await getStart();
  for (let i = 0; i < 2; i++) {
    const bufferedEnd = Number(await page.evaluate('playerPage.video.buffered.end(0)'));
    await page.evaluate('playerPage.player.seeking.seekTo(Infinity, true)');
    await playsFrom(bufferedEnd + 0.3);
    // One digit allows a difference of less than 0.05 seconds.
    expect(await getStart()).toBeCloseTo(start, 1);
  }
});

test('a broadcast ends with its last segment, and its last seconds can be played again', async () => {
  service.liveSource.endTime = Date.now();
  await openPlayer('zvLive');
  await playsFrom(0.3);
  await page.evaluate('playerPage.video.playbackRate = 8');
  await page.waitForFunction(`playerPage.log.includes('ended')`);
  // The first `ended` must leave the log, or the wait after the seek would be over at once.
  await takeLog();
  await page.evaluate('playerPage.player.seeking.seekTo(Infinity, true)');
  await page.waitForFunction(`playerPage.log.includes('ended')`);
  expect(await takeLog()).toContain('playing');
  // An answer other than 200 would mean that the player asked for media beyond the last segment.
  expect(service.getRequests('media').filter(({ status }) => status !== 200)).toEqual([]);
});

test.each<[string, Fault]>([
  ['zvLiveDvr', {}],
  ['zvLiveManifest', {}],
  ['zvLiveDvr', { itag: '140' }],
])('goes over the hole that a lost live segment leaves: %s %o', async (videoId, fault) => {
  const flags = ['manifestless_interpolate', 'shrink_live_timestamps', 'manifestless_captions'];
  await openPlayer(videoId, { fflags: flags.map((name) => `html5_${name}=true`).join('&') });
  await playsFrom(0.3);
  // Set only after playback has started. A fault without `itag` hits sound and picture alike, one
  // with `itag` only that format.
  service.misbehave({ kind: 'media', status: 404, sq: 60, ...fault });
  await seek(236);
  await playsFrom(244);
  // `seek` has emptied the log shortly after 236, so going over the hole may publish nothing, not
  // even `buffering`.
  expect(await takeLog()).toEqual([]);
});

test.each<[string, Fault | undefined]>([
  ['says that there is nothing yet', undefined],
  ['says so of one that never comes', { status: 204 }],
  ['knows no such segment', { status: 404 }],
  ['holds its answer', { noAnswer: true }],
])('waits at the end of what a silent encoder has made, and goes on behind it: the service %s', async (_, fault) => {
  const { liveSource } = service;
  await openPlayer('zvLive', { withClock: true });
  // Moves the page's clock on, firing the timers that fall due, then reads the expression. The
  // player's timers stand still between these calls.
  const after = (ms: number, expression: string) => page.clock.runFor(ms).then(() => page.evaluate<number>(expression));
  await expect.poll(() => after(100, 'playerPage.video.currentTime')).toBeGreaterThan(0.3);
  const start = Date.now();
  liveSource.silentTime = start;
  // The player has already requested the next segment, so the fault concerns the one after it.
  if (fault) service.misbehave({ kind: 'media', sq: liveSource.getHead() + 2, ...fault });
  await page.evaluate('playerPage.video.playbackRate = 8');
  const readTime = 'playerPage.video.currentTime';
  await expect.poll(() => after(500, `playerPage.video.buffered.end(0) - ${readTime}`)).toBeLessThan(1);
  await takeLog();
  // Gives the player ninety seconds of page time to retry or give up. The expression `'0'` reads
  // nothing.
  for (let seconds = 0; seconds < 90; seconds++) await after(1000, '0');
  // No other event may have occurred. Playing and buffering are allowed, because media may still have been on its way.
  expect((await takeLog()).filter((event) => !/playing|buffering/.test(event))).toEqual([]);
  const end = await page.evaluate<number>(readTime);
  expect(end).toBeGreaterThan(10);

  // The encoder goes on, and there are new segments at once. If the service has answered with status 204, the missing
  // segment never comes.
  if (fault?.status === 204) service.misbehave({ kind: 'media', sq: liveSource.getHead() + 1, ...fault });
  else service.behave();
  // Takes the silence out of the broadcast's time except for 24 seconds. After 40 seconds of
  // silence the start moves 16 seconds later, so the stream is 24 seconds further than when it
  // fell silent. The 9 seconds awaited below lie within that.
  liveSource.startTime += Date.now() - start - 24_000;
  liveSource.silentTime = Number.POSITIVE_INFINITY;
  await expect.poll(() => after(500, readTime), { timeout: 15_000 }).toBeGreaterThan(end + 9);
});

test('a live stream that breaks off is asked for in peace, also where no page may read how far it is', async () => {
  const { liveSource } = service;
  service.misbehave({ kind: 'media', sq: liveSource.getHead() + 3, status: 404 });
  // Keeps the answer but empties its headers, so the player can't read from them how far the
  // stream is.
  service.misbehave({ kind: 'media', change: (answer) => ({ ...answer, headers: {} }) });
  await openPlayer('zvLive');
  await playsFrom(0.3);
  await page.evaluate('playerPage.video.playbackRate = 4');
  await page.waitForFunction('playerPage.video.buffered.end(0) - playerPage.video.currentTime < 1');
  // Only requests made from now on count, when the buffer has nearly run out. The page has its
  // real clock here, so fewer than 20 in three real seconds means that the player pauses between
  // tries.
  service.requests.length = 0;
  await new Promise((resolve) => setTimeout(resolve, 3000));
  expect(service.getRequests('media').length).toBeLessThan(20);
});

test.each<[string, Fault | undefined]>([
  ['says nothing', undefined],
  ['never comes', { status: 404 }],
  ['comes without its sound', { status: 404, itag: '140' }],
])('a broadcast whose last segment %s ends when the service counts it no longer as live', async (_, fault) => {
  const { liveSource } = service;
  liveSource.silentTime = Date.now();
  // The source is already silent, so its head stays where it is, and the fault hits the last
  // segment there will be.
  if (fault) service.misbehave({ kind: 'media', sq: liveSource.getHead(), ...fault });
  await openPlayer('zvLive', { withClock: true });
  // From here on, the page reads in the video info that the stream is no longer live, while the
  // service itself is unchanged. Status and headers come from the real answer, only the body is
  // replaced.
  await page.route('**/get_video_info*', async (route) => {
    const response = await route.fetch();
    await route.fulfill({ response, body: (await response.text()).replace('live_playback=1', 'live_playback=0') });
  });
  // Leaves the log as it is, unlike `takeLog`, so an event that comes between two polls is still
  // found.
  const readLog = () => page.clock.runFor(1000).then(() => page.evaluate('playerPage.log'));
  await expect.poll(readLog).toContain('playing');
  await page.evaluate('playerPage.video.playbackRate = 8');
  await expect.poll(readLog, { timeout: 30_000 }).toContain('ended');
});

test.each(['zvTwoTracks', 'zvManifest'])('%s: the same playback goes on with new addresses', async (videoId) => {
  await openPlayer(videoId);
  await playsFrom(0.3);
  await page.evaluate(`{
    const { quality } = playerPage.player;
    quality.setAudioTrack(quality.getAvailableAudioTracks()[1]);
  }`);
  await playsFrom(0.5);
  await takeLog();

  await expireAddresses(page, service);
  // The exact list also shows that the video wasn't loaded anew, which would add events such as
  // `newdata`.
  expect(await seek(25)).toEqual(['seekto 25', 'buffering', 'playing']);

  // In a paused video, a seek must show the new picture, too.
  await page.evaluate('playerPage.player.playback.pauseVideo()');
  await expireAddresses(page, service);
  await page.evaluate('playerPage.player.seeking.seekTo(50, true)');
  // `readyState` above 1 means that the element has data for the current position, so a picture
  // can be shown without playing.
  await page.waitForFunction('playerPage.video.currentTime === 50 && playerPage.video.readyState > 1');
  expect(await page.evaluate('playerPage.video.paused')).toBe(true);
  await page.evaluate('playerPage.player.playback.playVideo()');
  await playsFrom(50);
  // The track chosen at the start must outlast both renewals.
  expect(await page.evaluate('playerPage.player.quality.getAudioTrack().languageInfo.name')).toBe('German');
  // All requests for media must carry the same playback id.
  expect(new Set(service.getRequests('media').map(({ url }) => url.searchParams.get('cpn'))).size).toBe(1);
});

test('plays on while new addresses are late, and asks for nothing at the old ones', async () => {
  await openPlayer('zvSampleAll', { withClock: true });
  await playsFrom(0.3);
  service.misbehave({ kind: 'videoinfo', status: 503 });
  await page.evaluate('playerPage.player.addressRenewal.start()');
  // Set after the renewal has started, so that each media request sent from then on would show up
  // with status 403 below.
  service.misbehave({ kind: 'media', status: 403 });
  const ask = () => page.clock.runFor(5000).then(() => service.getRequests('videoinfo').length);
  await expect.poll(ask).toBeGreaterThan(5);
  // Playback has to go on from what is already buffered.
  await playsFrom(0.5);
  expect(service.getRequests('media').filter(({ status }) => status === 403)).toEqual([]);
  service.behave();
  const sent = service.getRequests('media').length;
  // `ask` serves only to move the clock on here, and its count is dropped. More media requests
  // than before show that the renewal has succeeded.
  await expect.poll(() => ask().then(() => service.getRequests('media').length)).toBeGreaterThan(sent);
});

test('takes other formats when the server refuses one for good, and stays paused meanwhile', async () => {
  await openPlayer('zvSampleAll', { withClock: true });
  await playsFrom(0.3);
  await page.evaluate('playerPage.player.playback.pauseVideo()');
  // The itag is the part of the format id before the first semicolon.
  const itag = await page.evaluate<string>('playerPage.player.videoData.audioFormat.id.split(";")[0]');
  service.misbehave({ kind: 'media', itag, status: 503 });
  // Needs sound that hasn't been fetched yet, which makes the player run into the refusal.
  await page.evaluate('playerPage.player.seeking.seekTo(40, true)');
  // Holds when the format set in use has no fallback left and the element has data beyond the
  // current position.
  const hasPicture = '!playerPage.player.videoData.formatSet.fallback && playerPage.video.readyState > 2';
  await expect.poll(() => page.clock.runFor(1000).then(() => page.evaluate(hasPicture))).toBe(true);
  expect(await page.evaluate('playerPage.video.paused')).toBe(true);
  await page.evaluate('playerPage.player.playback.playVideo()');
  await playsFrom(40);
});

test('reports a playback that does not start within 15 seconds', async () => {
  service.misbehave({ kind: 'media', noAnswer: true });
  await openPlayer('zvSampleAll', { withClock: true });
  await expect.poll(() => service.getRequests('media').length).toBeGreaterThan(0);
  // The limit is approached from both sides: nothing at 14 seconds of page time, the event by 21.
  await page.clock.runFor(14_000);
  expect(await takeLog()).not.toContain('loadsofttimeout');
  await page.clock.runFor(7_000);
  expect(await takeLog()).toContain('loadsofttimeout');
  await expect.poll(() => getReports('qoe').some(({ body }) => body.includes('qoe.start15s'))).toBe(true);
});

test('ends a video whose manifest nothing reads, until the script for that comes after all', async () => {
  await openPlayer('zvSampleAll', { withClock: true });
  service.misbehave({ kind: 'script', noAnswer: true });
  // Has to be waiting before the load, or a quick answer would be missed.
  const manifest = page.waitForResponse('**/api/manifest/**');
  await page.evaluate("playerPage.load({ video_id: 'zvManifest' })");
  await (await manifest).finished();
  const after = (expression: string) => page.clock.runFor(1000).then(() => page.evaluate(expression));
  const getErrorCode = () => after('playerPage.player.states.state.errorInfo?.errorCode');
  await expect.poll(getErrorCode).toBe('manifest.net.retryexhausted');
  service.behave();
  // No new `load` is called: the player must recover from the error by itself once the script can
  // be fetched.
  await expect.poll(() => after('playerPage.video.currentTime')).toBeGreaterThan(0);
});

test('ends a playback whose media is refused, and reports it', async () => {
  service.misbehave({ kind: 'media', status: 404 });
  await openPlayer('zvSampleAll', { withClock: true });
  const hasEnded = () => page.evaluate('playerPage.player.states.state.isError()');
  // Goes on second by second and stops at the error. If 60 seconds pass without one, the loop just
  // ends and the check below fails.
  for (let seconds = 0; seconds < 60 && !(await hasEnded()); seconds++) await page.clock.runFor(1000);
  const errorCode = 'net.retryexhausted';
  expect(await page.evaluate('playerPage.player.states.state.errorInfo')).toMatchObject({ errorCode });
  // Gives the player page time in which to send its report.
  await page.clock.runFor(10_000);
  await expect.poll(() => getReports('qoe').some(({ body }) => body.includes(errorCode))).toBe(true);
});

test('ends with the reason when the service refuses the video', async () => {
  await openPlayer('zvForbidden');
  await page.waitForFunction('playerPage.player.states.state.isError()');
  // Compares only the named fields, so `errorInfo` may hold more.
  expect(await page.evaluate('playerPage.player.states.state.errorInfo')).toMatchObject({
    errorCode: 'auth',
    errorDetail: 'sec.150',
    message: 'The owner of this video does not allow it to be embedded.',
  });
});
