/*
 * Runs a measuring page and the scripting interface for its player in a real browser, against
 * local servers and frames whose answers the tests choose. A test usually prepares the frame's
 * values and init scripts, opens the page, takes the commands that the frame received, and then
 * sends events as the player would. What the page makes of them shows in two places: the calls
 * recorded on the app's bridge, in the page's `heard`, and the console messages gathered in
 * `lines`. Routes, init scripts and the stopped clock have to be in place before the page is
 * opened, since its scripts act as soon as they load.
 */
import type { Frame, Page } from 'playwright';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { escapeHtml } from '../src/base/dom/html-text';
import { ActedFrame, actFrames } from './fixtures/acted-frame';
import { type LocalPages, openLocalPages } from './local-pages';
import { holdBack, letPageRun, stopPageTime } from './page-time';

let pages: LocalPages;
let page: Page;
let lines: string[];

beforeAll(async () => {
  pages = await openLocalPages();
});
// If the servers failed to open, `pages` is still undefined. Without the `?.`, a second error
// would then follow the one that matters.
afterAll(() => pages?.close());

beforeEach(async () => {
  // The old page is closed before `lines` is replaced. The handlers below push to whatever array
  // the variable holds at that moment, so a message from an old page could otherwise land in the
  // next test's list.
  await page?.close();
  pages.service.behave();
  page = await pages.browser.newPage({ viewport: { width: 1080, height: 800 } });
  lines = [];
  // Takes only messages of `console.log`, so warnings of the browser don't upset tests that
  // compare the whole list. Uncaught errors go into the same list with a prefix, which makes those
  // comparisons fail if the page throws.
  page.on('console', (message) => message.type() === 'log' && lines.push(message.text()));
  page.on('pageerror', (error) => lines.push(`thrown: ${error.message}`));
  await actFrames(page);
});

/** Replaces the object by which the page talks to the phone app, and records every call. */
const recordingBridge = `
  window.heard = [];
  window.injectedObject = new Proxy({}, {
    get: (_, name) => (...values) => {
      heard.push([name, ...values].join(' '));
      if (window.isBridgeBroken) throw new Error(name);
    },
  });
`;
/**
 * Empties the list as it reads, so the next call returns only what came since. This holds for a
 * poll too: an attempt that doesn't match has already taken its entries away. Where calls may
 * arrive in pieces, use `page.evaluate('heard')`, which leaves them in place, or gather the
 * pieces.
 */
const readHeard = () => page.evaluate<string[]>('heard.splice(0)');

/** Opens the app's page. `values` replace some of the first values of its player. */
async function openMeasurement(values?: Parameters<typeof actFrames>[1]): Promise<ActedFrame> {
  // Comes before the page is opened, because the frame reports its values as soon as the page
  // connects to it.
  if (values) await actFrames(page, values);
  // An init script runs anew at each navigation, before the page's own scripts. The page therefore
  // finds the bridge from the start, and `heard` begins empty after each `goto`.
  await page.addInitScript(recordingBridge);
  await page.goto(`${pages.host.origin}/test`);
  const frame = await ActedFrame.find(page);
  // Takes the four listener registrations, `setPlaybackQuality` and `playVideo` that the page
  // sends at the start. Later calls of `takeCommands` then begin with what the test itself causes.
  await frame.takeCommands(6);
  return frame;
}

test('a measurement: the video and quality of the address, and everything that happens told to the app', async () => {
  await page.addInitScript(recordingBridge);
  // The names are in odd case on purpose: the page must read them regardless of it, as another
  // test writes `quality`. The id decodes to `a/b?c` and has to be encoded again for the frame, or
  // its slash and question mark would split the address.
  await page.goto(`${pages.host.origin}/test?VIDEOID=a%2Fb%3Fc&Quality=hd1080`);
  const frame = await ActedFrame.find(page);
  expect(await frame.takeCommands(6)).toEqual([
    'addEventListener onReady',
    'addEventListener onStateChange',
    'addEventListener onError',
    'addEventListener onPlaybackQualityChange',
    'setPlaybackQuality hd1080',
    'playVideo',
  ]);
  const origin = encodeURIComponent(pages.host.origin);
  expect(frame.url).toBe(
    `${pages.service.origin}/embed/a%2Fb%3Fc?autoplay=1&vq=hd1080&enablejsapi=1&origin=${origin}&widgetid=1`,
  );
  // The height follows from the width at 16 to 9: 1080 * 9 / 16 = 607.5.
  expect(await page.locator('#player').boundingBox()).toMatchObject({ x: 0, y: 0, width: 1080, height: 607.5 });

  // The events below carry just a state, a quality or a code. The time 12 that the app and the log
  // get with them comes from this report, so it has to be sent first.
  await frame.send('infoDelivery', { playerState: 2, currentTime: 12, playbackQuality: 'large' });
  await frame.send('onStateChange', 2);
  // "large" isn't the quality asked for, so the page asks for hd1080 once more. The next event
  // matches and causes no command, which is why a single `setPlaybackQuality` stands before
  // `stopVideo` below.
  await frame.send('onPlaybackQualityChange', 'large');
  await frame.send('onPlaybackQualityChange', 'hd1080');
  await frame.send('onError', 150);
  await page.evaluate('stopVideo()');
  expect(await frame.takeCommands(2)).toEqual(['setPlaybackQuality hd1080', 'stopVideo']);
  expect(await readHeard()).toEqual([
    'onPlayerReady 60',
    'onPlayerStateChange 2 large',
    'onPlaybackQualityChange large 12',
    'onPlaybackQualityChange hd1080 12',
    'onPlayerError 150',
  ]);
  expect(lines).toEqual([
    'Zuvio Video vid - a/b?c quality - hd1080 client width:1080',
    'onZuvioIframeAPIReady called, client width: 1080',
    'onPlayerReady called, duration: 60 set quality:hd1080',
    'onPlayerStateChange 2 duration:60 quality:large Fraction:0.5 currentTime:12',
    'onPlaybackQualityChange:large Fraction:0.5 currentTime:12',
    'onPlaybackQualityChange set quality: hd1080',
    'onPlaybackQualityChange:hd1080 Fraction:0.5 currentTime:12',
    'onPlaybackQualityChange the quality playing is hd1080 matches the input quality:hd1080',
    'onPlayerError 150',
  ]);
});

// `told` is the length that the app gets with "ready": 30 for a plain video, 0 for a live one. The
// third case has no `isLive`, but its current time equals its duration, both 30, and that counts
// as live. In the other cases the time is 10.
test.each([
  { video: 'a video', values: { videoData: { isLive: false } }, told: 30 },
  { video: 'a live video', values: { videoData: { isLive: true } }, told: 0 },
  { video: 'a live video that only its times betray', values: { videoData: {}, currentTime: 30 }, told: 0 },
])('of $video the app hears "ready" first, then what came before it; errors at once', async ({ values, told }) => {
  // With a duration of 0 the player doesn't know its video yet, and the page holds back "ready"
  // and all that must follow it.
  await actFrames(page, { duration: 0 });
  await page.addInitScript(recordingBridge);
  // Makes the app's methods throw errors. The page must call them all the same.
  await page.addInitScript('window.isBridgeBroken = true');
  await page.goto(`${pages.host.origin}/test`);
  const frame = await ActedFrame.find(page);
  await frame.takeCommands(6);
  await frame.send('onStateChange', 3);
  await frame.send('onError', 5);
  // The state sent before the error is missing here, as it waits for "ready", while an error
  // doesn't. Reading also removes the error, so the list below starts with "ready".
  await expect.poll(readHeard).toEqual(['onPlayerError 5']);
  // The length ends the waiting. The app then gets state 3, which was sent long before, with the
  // quality known by now.
  await frame.send('infoDelivery', { duration: 30, currentTime: 10, ...values });
  await frame.send('onPlaybackQualityChange', 'hd720');
  await frame.send('onStateChange', 1);
  await expect
    .poll(readHeard)
    .toEqual([
      `onPlayerReady ${told}`,
      'onPlayerStateChange 3 hd720',
      `onPlaybackQualityChange hd720 ${values.currentTime ?? 10}`,
      'onPlayerStateChange 1 hd720',
    ]);
});

test.each([
  { network: 'slow', isNetworkSlow: true, first: ['onPlayerStateChange 3 unknown'] },
  {
    network: 'fast',
    isNetworkSlow: false,
    first: ['onPlayerStateChange 3 hd1080', 'onPlaybackQualityChange hd1080 10'],
  },
])('on a $network network, the app gets the first quality only if that is sure to show', async (network) => {
  // Buffering on a slow network may still end in a lower quality than the player names. State 3
  // then goes out with "unknown", and the event for hd1080 isn't passed on.
  const frame = await openMeasurement({ isNetworkSlow: network.isNetworkSlow, playbackQuality: 'hd1080' });
  await frame.send('onStateChange', 3);
  await frame.send('onPlaybackQualityChange', 'hd1080');
  const heard: string[] = [];
  // `push` returns the new length, so this gathers pieces over several attempts until the count is
  // right: 1 + 1 = 2 calls on the slow network, 1 + 2 = 3 on the fast one.
  await expect.poll(async () => heard.push(...(await readHeard()))).toBe(1 + network.first.length);
  expect(heard).toEqual(['onPlayerReady 60', ...network.first]);
  // The quality drops before the first picture. From here on both networks lead to the same calls,
  // whether or not the app had been told of hd1080.
  await frame.send('infoDelivery', { playbackQuality: 'large' });
  await frame.send('onPlaybackQualityChange', 'large');
  await frame.send('onStateChange', 1);
  await expect
    .poll(() => page.evaluate('heard'))
    .toEqual(['onPlaybackQualityChange large 10', 'onPlayerStateChange 1 large']);
});

test('the app gets no quality before the player is sure of it, even if the network seemed fast at first', async () => {
  const frame = await openMeasurement({ playbackQuality: 'unknown' });
  await frame.send('onStateChange', 3);
  // In the first round the network is slow, so hd1080 is withheld and the pause goes out with
  // "unknown". In the second it is fast, so "large" is told at once. The app thus never hears of
  // hd1080, which was never shown.
  for (const [playbackQuality, isNetworkSlow] of [
    ['hd1080', true],
    ['large', false],
  ]) {
    // The report goes before the event, so that the page already knows the state of the network
    // when it decides about the quality.
    await frame.send('infoDelivery', { playbackQuality, isNetworkSlow });
    await frame.send('onPlaybackQualityChange', playbackQuality);
    // The viewer pauses before the first picture.
    if (isNetworkSlow) await frame.send('onStateChange', -1);
  }
  await expect
    .poll(() => page.evaluate('heard'))
    .toEqual([
      'onPlayerReady 60',
      'onPlayerStateChange 3 unknown',
      'onPlayerStateChange -1 unknown',
      'onPlaybackQualityChange large 10',
    ]);
});

test('the app gets a quality that was held back once the network turns out to be fast', async () => {
  const frame = await openMeasurement({ isNetworkSlow: true, playbackQuality: 'hd1080' });
  // No state has been sent yet, and the network is slow, so this quality has to wait. After the
  // network turns fast, state 3 still goes out with "unknown", and the quality follows as a change
  // of its own. The app thus gets hd1080 just once.
  await frame.send('onPlaybackQualityChange', 'hd1080');
  await frame.send('infoDelivery', { isNetworkSlow: false });
  await frame.send('onStateChange', 3);
  await expect
    .poll(() => page.evaluate('heard'))
    .toEqual(['onPlayerReady 60', 'onPlayerStateChange 3 unknown', 'onPlaybackQualityChange hd1080 10']);
});

test('on a slow network, the app hears of the first buffering if it stops the video then, but of no quality', async () => {
  const frame = await openMeasurement({ duration: 0, isNetworkSlow: true, playbackQuality: 'hd1080' });
  await frame.send('onStateChange', 3);
  // State 3 is still waiting at this point, because the player has no length. Stopping must not
  // discard it: the length that arrives next brings "ready" and this state, both before the two
  // states of the end.
  await page.evaluate('stopVideo()');
  await frame.send('infoDelivery', { duration: 60 });
  // Comes after the stop, when no picture in this quality can be expected any more. It must
  // therefore not reach the app.
  await frame.send('onPlaybackQualityChange', 'hd1080');
  await frame.send('infoDelivery', { playbackQuality: 'unknown' });
  for (const state of [-1, 5]) await frame.send('onStateChange', state);
  await expect
    .poll(() => page.evaluate('heard'))
    .toEqual([
      'onPlayerReady 60',
      'onPlayerStateChange 3 unknown',
      'onPlayerStateChange -1 unknown',
      'onPlayerStateChange 5 unknown',
    ]);
});

test('of a video that the page has only just asked for the app hears nothing before its length', async () => {
  const frame = await openMeasurement({ duration: 0 });
  // The command goes through the page's own `player`, not through the app's functions. The length
  // stays at 0, so state 1 waits, and is later told with the quality from the report that brings
  // the length.
  await page.evaluate('player.loadVideoById("next")');
  await frame.send('onStateChange', 1);
  await frame.send('infoDelivery', { duration: 30, playbackQuality: 'hd1080' });
  await frame.send('onStateChange', 3);
  await expect
    .poll(readHeard)
    .toEqual(['onPlayerReady 30', 'onPlayerStateChange 1 hd1080', 'onPlayerStateChange 3 hd1080']);
});

test('of a video that is loaded anew the app hears no state before its quality', async () => {
  const frame = await openMeasurement();
  await frame.send('onError', 5);
  await frame.send('onStateChange', -1);
  // The player forgets its quality when it loads a video anew. State 3 is then held back until
  // "large" is reported, whereas the -1 before it went out at once with the old hd720.
  await frame.send('infoDelivery', { playbackQuality: 'unknown' });
  await frame.send('onStateChange', 3);
  await frame.send('infoDelivery', { playbackQuality: 'large' });
  await frame.send('onPlaybackQualityChange', 'large');
  await expect
    .poll(() => page.evaluate('heard'))
    .toEqual([
      'onPlayerReady 60',
      'onPlayerError 5',
      'onPlayerStateChange -1 hd720',
      'onPlayerStateChange 3 large',
      'onPlaybackQualityChange large 10',
    ]);
});

test('a refused video is never ready, and the app still hears of the end of its measurement', async () => {
  const frame = await openMeasurement({ playbackQuality: 'unknown' });
  await frame.send('onStateChange', 3);
  await frame.send('onError', 150);
  await frame.send('onStateChange', -1);
  // The page logs the state although it doesn't tell the app. Waiting for that line proves that
  // the event has been handled, so the next check can't pass merely because it came too early.
  await expect.poll(() => lines.filter((line) => line.startsWith('onPlayerStateChange -1'))).toHaveLength(1);
  expect(await readHeard()).toEqual(['onPlayerError 150']);
  // Only now that the app has ended its measurement does it hear the -1 that was kept from it,
  // followed by 5. Neither "ready" nor the earlier state 3 is made up for.
  await page.evaluate('stopVideo()');
  await frame.send('onStateChange', 5);
  await expect.poll(readHeard).toEqual(['onPlayerStateChange -1 unknown', 'onPlayerStateChange 5 unknown']);
});

test('a player that says nothing of its video counts as failed after 20 seconds, once', async () => {
  await actFrames(page, { duration: 0 });
  await page.addInitScript(recordingBridge);
  await stopPageTime(page);
  await page.goto(`${pages.host.origin}/test`);
  const frame = await ActedFrame.find(page);
  // Page time stands still, so timers run only when the test moves the clock. This second lets the
  // page and the frame connect.
  await page.clock.runFor(1000);
  await frame.takeCommands(6);
  // While an app is in the background, its timers don't run. When it returns, all that are due run at once.
  await page.clock.fastForward(60_000);
  // The jump of 60 seconds must not count as 60 seconds of waiting. After it, another 16 seconds
  // still bring no error, and with the first second that makes 17 in which timers ran as usual.
  // The 2 seconds that follow reach the limit.
  await page.clock.runFor(16_000);
  expect(await readHeard()).toEqual([]);
  await page.clock.runFor(2000);
  // The page has already told the app error 5 on its own. The same code from the player is not
  // repeated, but 150 is news and passes, so the list holds one of each. The wait for the last log
  // line makes sure both were handled.
  for (const code of [5, 150]) await frame.send('onError', code);
  await expect.poll(() => lines.at(-1)).toBe('onPlayerError 150');
  expect(await readHeard()).toEqual(['onPlayerError 5', 'onPlayerError 150']);
});

/**
 * The two states by which the app knows that a measurement is over. The page sends them itself if
 * the player can't.
 */
const endOfMeasurement = ['onPlayerStateChange -1 unknown', 'onPlayerStateChange 5 unknown'];

test('the app hears of the end even if the player is silent, but not again when that comes after all', async () => {
  const letFrameCome = await holdBack(page, '**/embed/**');
  await page.addInitScript(recordingBridge);
  await stopPageTime(page);
  // The frame is held back, so the page's load event can't come and a plain `goto` would hang.
  // "commit" returns before the scripts have run, hence the wait for `stopVideo` in the next step.
  await page.goto(`${pages.host.origin}/test`, { waitUntil: 'commit' });
  await page.waitForFunction('window.stopVideo');
  await page.clock.runFor(20_000);
  // Stops twice, since the app may do so, and the end must still be told once.
  await page.evaluate('stopVideo(); stopVideo()');
  expect(await readHeard()).toEqual(['onPlayerError 5', ...endOfMeasurement]);
  letFrameCome();
  await page.clock.resume();
  const frame = await ActedFrame.find(page);
  // The first four are the listener registrations. `stopVideo` follows them directly: the frame,
  // late as it is, is asked neither for a quality nor to play.
  expect((await frame.takeCommands(5))[4]).toBe('stopVideo');
  // If the app plays the video again after that, it hears of it.
  for (const state of [3, -1, 5, 1]) await frame.send('onStateChange', state);
  // States 3, -1 and 5 are missing, because the app has already been told of the end. State 1
  // means that the video really plays, so it is passed on, with the "ready" that the app hasn't
  // had yet.
  await expect.poll(() => page.evaluate('heard')).toEqual(['onPlayerReady 60', 'onPlayerStateChange 1 hd720']);
});

test('a page without an address, such as a file, knows at once that no player will answer', async () => {
  // The test fetches the page's text itself and puts it into a blank page, which has no server
  // address that a player could answer to.
  const text = await (await fetch(`${pages.host.origin}/test`)).text();
  await page.addInitScript(recordingBridge);
  await stopPageTime(page);
  await page.goto('about:blank');
  await page.setContent(text, { waitUntil: 'commit' });
  // Ten milliseconds instead of 20 seconds: waiting would be pointless here.
  await page.clock.runFor(10);
  expect(await readHeard()).toEqual(['onPlayerError 5']);
  // The frame is still created, with the video and quality that the page uses when its address
  // names none.
  expect(await page.locator('iframe#player').getAttribute('src')).toContain('/embed/zvSampleAll?autoplay=1&vq=hd1080');
});

test('a frame that needs seconds for its first word has a thin network, and more time for its player', async () => {
  await actFrames(page, { duration: 0 });
  const letFrameCome = await holdBack(page, '**/embed/**');
  await page.addInitScript(recordingBridge);
  await stopPageTime(page);
  await page.goto(`${pages.host.origin}/test`, { waitUntil: 'commit' });
  await page.clock.runFor(5000);
  // The player must exist before the frame is let through, so that the page sees how long the
  // frame took, here 5 seconds of page time.
  await page.waitForFunction('window.player?.getIframe');
  letFrameCome();
  await page.waitForLoadState();
  await page.clock.runFor(1000);
  await (await ActedFrame.find(page)).takeCommands(6);
  // Brings the page time to 5 + 1 + 20 = 26 seconds, beyond the usual limit of 20, and there is
  // still no error. The next 20 seconds, up to 46, bring it.
  await page.clock.runFor(20_000);
  expect(await readHeard()).toEqual([]);
  await page.clock.runFor(20_000);
  expect(await readHeard()).toEqual(['onPlayerError 5']);
});

// The first width is the one at the start, and the rest follow later. Widths 0 and 1 don't count
// as a layout, so the player takes the 800 that comes after them, with a height of 800 * 9 / 16 =
// 450. A first width of 400 is kept, with 225, even when the page grows.
test.each([
  { page: 'without a width gives the player the one it comes to have', widths: [0, 1, 800], size: [800, 450] },
  { page: 'laid out at one pixel does so, too', widths: [1, 800], size: [800, 450] },
  { page: 'with a width gives the player that', widths: [400, 800], size: [400, 225] },
])('a page $page', async ({ widths, size }) => {
  const [first, ...later] = widths;
  // A hidden frame has no layout, so the page inside measures a width of 0. It then sets no
  // `width` attribute at all, which the check for null below shows.
  const describeView = (width: number) => (width ? `width: ${width}px; border: 0` : 'display: none');
  pages.host.pages.set('/app', `<iframe src="/test" style="${describeView(first)}"></iframe>`);
  await page.goto(`${pages.host.origin}/app`);
  const view = page.frames()[1];
  await view.waitForFunction('window.player?.playVideo');
  expect(await view.locator('iframe').getAttribute('width')).toBe(first ? String(first) : null);
  for (const width of later) {
    await page.evaluate(`document.querySelector('iframe').style = '${describeView(width)}'`);
    // Waits for the new width to arrive in the frame and then for an animation frame. Otherwise
    // the next width could follow before the page has noticed this one.
    await view.waitForFunction(
      `innerWidth === ${width} && new Promise((done) => requestAnimationFrame(() => done(true)))`,
    );
  }
  expect(await view.locator('iframe').boundingBox()).toMatchObject({ width: size[0], height: size[1] });
});

test('a measurement that ends before the player is ready stops it as soon as it is', async () => {
  // Without the loader there is no player yet to take a command, so the page has to remember the
  // stop until there is one.
  const bringScript = await holdBack(page, '**/player_api*');
  await page.goto(`${pages.host.origin}/test`, { waitUntil: 'commit' });
  await page.waitForFunction('window.stopVideo');
  await page.evaluate('stopVideo()');
  bringScript();
  const commands = await (await ActedFrame.find(page)).takeCommands(5);
  // After the four listener registrations comes `stopVideo` alone, without a quality or
  // `playVideo`. The video thus never starts.
  expect(commands.slice(4)).toEqual(['stopVideo']);
});

test('a player that is stopped when it has just begun no longer plays', async () => {
  const frame = await openMeasurement();
  await page.evaluate('stopVideo()');
  // The player has dropped its video. The state 1 sent next was already on its way when the app
  // stopped it, and is kept from the app. The end is told with "unknown", the quality after the
  // stop.
  await frame.send('infoDelivery', { duration: 0, playbackQuality: 'unknown' });
  for (const state of [1, -1, 5]) await frame.send('onStateChange', state);
  await expect
    .poll(() => page.evaluate('heard'))
    .toEqual(['onPlayerReady 60', 'onPlayerStateChange -1 unknown', 'onPlayerStateChange 5 unknown']);
});

test('while the scripting interface is missing, the page itself asks the player and tells the app', async () => {
  // This frame sends nothing until it gets a message.
  await actFrames(page, {}, '');
  // The loader comes, but the script it asks for doesn't. The page has to talk to the frame by
  // itself until `bringInterface` is called.
  const bringInterface = await holdBack(page, '**/www-widgetapi.js*');
  await page.addInitScript(recordingBridge);
  await page.goto(`${pages.host.origin}/test`, { waitUntil: 'commit' });
  const frame = await ActedFrame.find(page);
  expect((await frame.takeCommands(6)).slice(4)).toEqual(['setPlaybackQuality hd1080', 'playVideo']);
  for (const state of [3, 1]) await frame.send('onStateChange', state);
  const begin = ['onPlayerReady 60', 'onPlayerStateChange 3 hd720', 'onPlayerStateChange 1 hd720'];
  await expect.poll(() => page.evaluate('heard')).toEqual(begin);

  // The app can already use `player`, although the scripting interface is still missing.
  const listen = 'player.addEventListener("onStateChange", ({ data }) => heard.push("listener " + data))';
  // The calls are chained, so the methods must return the player, as those of the real interface
  // do. The time 10 is the one that the frame reported.
  expect(await page.evaluate(`${listen}.pauseVideo().getCurrentTime()`)).toBe(10);
  expect(await frame.takeCommands(2)).toEqual(['addEventListener onStateChange', 'pauseVideo']);
  await frame.send('onStateChange', 2);
  // Sends an event for another listener in the page, whose id is 7. The app must not get it.
  await frame.send('onStateChange', 2, 7);
  // Changes the length before the interface arrives. The wait below for 61 shows that the new
  // player object knows what was reported before it existed.
  await frame.send('infoDelivery', { duration: 61 });
  bringInterface();
  await page.waitForFunction('window.ZV?.Player && player instanceof ZV.Player && player.getDuration() === 61');
  await frame.send('onStateChange', 0);
  await page.evaluate('stopVideo()');
  // The page mustn't send "playVideo" again after the end of the video.
  expect((await frame.takeCommands(5)).slice(4)).toEqual(['stopVideo']);
  // Gives the app's call and the listener's entry for state 2, then the same for state 0. The
  // listener was added before the interface came and still hears state 0 after it. An event taken
  // from the listener with id 7 would add entries and break the comparison.
  const rest = [2, 0].flatMap((state) => [`onPlayerStateChange ${state} hd720`, `listener ${state}`]);
  expect(await page.evaluate('heard')).toEqual([...begin, ...rest]);
});

test('without a bridge and with the quality "default" the page plays and leaves the quality alone', async () => {
  await page.goto(`${pages.host.origin}/test?quality=default`);
  const frame = await ActedFrame.find(page);
  await frame.takeCommands(6);
  await frame.send('onPlaybackQualityChange', 'large');
  await frame.send('onError', 2);
  // Waits for the last log line, the error, so that the quality event before it has been handled
  // when the commands are read. Any quality matches "default", so no new `setPlaybackQuality` may
  // be there.
  await expect
    .poll(() => lines.slice(-2))
    .toEqual([
      'onPlaybackQualityChange the quality playing is large matches the input quality:default',
      'onPlayerError 2',
    ]);
  expect(await frame.takeCommands(0)).toEqual([]);
});

test('the loader of the scripting interface blocked, late, and loaded twice', async () => {
  const address = `${pages.host.origin}/test`;
  await page.addInitScript(recordingBridge);
  await page.route('**/player_api*', (route) => route.abort());
  await stopPageTime(page);
  await page.goto(address);
  await page.evaluate('stopVideo()');
  // The frame's place must still exist exactly once, and stopping must not tell the app anything
  // yet. The single log line shows that the page threw no error either.
  expect(await page.evaluate('[document.querySelectorAll("#player").length, heard.length]')).toEqual([1, 0]);
  expect(lines).toHaveLength(1);
  // After 20 seconds, the app gets an error and the end of its measurement, so that it doesn't wait for ever.
  await page.clock.runFor(20_000);
  expect(await readHeard()).toEqual(['onPlayerError 5', ...endOfMeasurement]);

  await page.clock.resume();
  await page.unroute('**/player_api*');
  // The delay makes the second loader tag arrive while the script of the first is still on its
  // way. The third is added after the player works. So both a waiting and a finished interface
  // meet another load.
  pages.service.misbehave({ kind: 'script', delayMs: 200 });
  await page.goto(address);
  await page.addScriptTag({ url: `${pages.service.origin}/player_api` });
  await (await ActedFrame.find(page)).takeCommands(6);
  await page.addScriptTag({ url: `${pages.service.origin}/player_api` });
  // The count of 2 is one script element and one frame, although the loader was run three times. A
  // second player would also have told the app "ready" again.
  expect(await page.evaluate('[document.querySelectorAll("#www-widgetapi-script, iframe").length, ...heard]')).toEqual([
    2,
    'onPlayerReady 60',
  ]);
  expect(lines.filter((line) => line.startsWith('thrown'))).toEqual([]);
});

/** Opens a page that isn't the app's, and loads the scripting interface. */
async function openOtherPage(body: string): Promise<void> {
  // The loader's script stands last, so that the callbacks defined in `body` exist when it runs.
  // The same path is used by many tests, and each replaces the text of the one before.
  pages.host.pages.set('/other', `<!DOCTYPE html>${body}<script src="${pages.service.origin}/player_api"></script>`);
  await page.goto(`${pages.host.origin}/other`);
}

test('placeholders become players that the page finds, hears, replaces the video of, and removes', async () => {
  await openOtherPage(`
    <div id="one" class="zv-player" data-videoid="first" data-width="400" style=""></div>
    <zv:player id="two" videoid="second"></zv:player>
    <script>
      var heard = [];
      var onZuvioIframeAPIReady = () => {
        ZV.subscribe('player.onError', ({ target, data }) => heard.push(target.getIframe().id + data));
        ZV.get('one').addEventListener('onReady', 'onOneReady').addEventListener('onReady', () => heard.push('again'));
      };
      var onOneReady = ({ target }) => heard.push(target === ZV.get('one') && target.getDuration());
    </script>`);
  const [one, two] = [await ActedFrame.find(page, 'one'), await ActedFrame.find(page, 'two')];
  // Two listeners for `onReady` lead to one registration, as the frame needs to know an event's
  // name just once. The subscription to `player.onError` reaches both players.
  expect(await one.takeCommands(2)).toEqual(['addEventListener onError', 'addEventListener onReady']);
  expect(await two.takeCommands(1)).toEqual(['addEventListener onError']);
  await one.send('onError', 5);
  await two.send('onError', 2);
  // The 60 stands for two facts: the handler given by its name was found, and its target is the
  // object that `ZV.get` returns. With another object the entry would be false.
  await expect.poll(readHeard).toEqual([60, 'again', 'one5', 'two2']);
  expect(await page.evaluate('[...ZV.get("one").getIframe().attributes].map(({ name }) => name)')).toEqual(
    expect.not.arrayContaining(['style']),
  );

  // After this call, the duration of the old video is no longer valid.
  await page.evaluate('ZV.get("one").loadVideoById("third", 30)');
  expect(await one.takeCommands(1)).toEqual(['loadVideoById third 30']);
  expect(await page.evaluate('ZV.get("one").getDuration() === undefined')).toBe(true);

  // Loads the frame again. It has then forgotten its listeners, so the page must register them again.
  await one.reload();
  expect(await one.takeCommands(2)).toEqual(['addEventListener onError', 'addEventListener onReady']);

  await page.evaluate('ZV.get("one").destroy()');
  expect(await page.evaluate('[ZV.get("one") === undefined, document.getElementById("one").tagName]')).toEqual([
    true,
    'DIV',
  ]);
});

test.each([
  { change: 'moved', how: `document.querySelector('main').append(frame)` },
  { change: 'given another address', how: `frame.src += '&start=5'` },
])('commands for a player whose frame the page has just $change wait until that has loaded again', async ({ how }) => {
  await openOtherPage(`
    <div id="player" class="zv-player" data-videoid="first"></div>
    <main></main>
    <script>
      var onZuvioIframeAPIReady = () => ZV.get('player').addEventListener('onStateChange', ({ target, data }) => {
        if (data !== 0) return;
        const frame = target.getIframe();
        ${how};
        target.loadVideoById('next').playVideo();
      });
    </script>`);
  await (await ActedFrame.find(page)).takeCommands(1);
  // Starts to wait before the events are sent, since the frame may navigate before `evaluate`
  // returns.
  const loadedAgain = page.waitForEvent('framenavigated');
  // Sends two events. The second is still on its way when the page reacts to the first and changes the frame.
  await page.frames()[1].evaluate('send("onStateChange", 0); send("onStateChange", 5)');
  await loadedAgain;
  // Sent right away, the two commands would go to a document that is about to vanish. They are
  // kept for the new one and come before the renewed registration. State 5, sent by the old
  // document, doesn't change the frame again, as the handler acts on 0 only.
  expect(await (await ActedFrame.find(page)).takeCommands(3)).toEqual([
    'loadVideoById next',
    'playVideo',
    'addEventListener onStateChange',
  ]);
});

test('a player that moves before it is ready still tells the page what that listens to', async () => {
  // This frame answers each message with "connected" but never becomes ready.
  const body = `<script>
    onmessage = ({ data }) => parent.postMessage(JSON.stringify({ ...JSON.parse(data), event: 'connected' }), '*');
  </script>`;
  // Serves that answer once. When the frame is moved, it loads again and gets the usual acted
  // player. The move waits for a first message and then a timer, so that the interface has already
  // seen the connection when it loses it.
  await page.route('**/embed/**', (route) => route.fulfill({ contentType: 'text/html', body }), { times: 1 });
  await openOtherPage(`
    <div id="player"></div>
    <main></main>
    <script>
      var onZuvioIframeAPIReady = () => {
        const player = new ZV.Player('player', { events: { onStateChange() {} } });
        const move = () => document.querySelector('main').append(player.getIframe());
        addEventListener('message', () => setTimeout(move), { once: true });
      };
    </script>`);
  await page.waitForSelector('main iframe');
  expect(await (await ActedFrame.find(page)).takeCommands(1)).toEqual(['addEventListener onStateChange']);
});

const describePolicy = (policy: string) => `<meta http-equiv="Content-Security-Policy" content="${policy}">`;
/**
 * Under this policy the browser refuses a plain string as the address of a script element, so the
 * loader has to get by without one.
 */
const noTexts = "require-trusted-types-for 'script'";

test.each([
  { what: 'trusts no text as the address of a script', wrap: (body: string) => describePolicy(noTexts) + body },
  { what: 'stands as text in another', wrap: (body: string) => `<iframe srcdoc="${escapeHtml(body)}"></iframe>` },
])('a page that $what controls its player', async ({ wrap }) => {
  const player = `
    <div id="player"></div>
    <script>
      var onZuvioIframeAPIReady = () => new ZV.Player('player', { events: { onReady: ({ target }) => target.playVideo() } });
    </script>
    <script src="${pages.service.origin}/player_api"></script>`;
  pages.host.pages.set('/other', `<!DOCTYPE html>${wrap(player)}`);
  await page.goto(`${pages.host.origin}/other`);
  // Searches all frames of the page by address, because in the second case the player's frame lies
  // one level deeper.
  const isPlayer = (frame: Frame) => frame.url().startsWith(`${pages.service.origin}/embed/`);
  await expect.poll(() => page.frames().filter(isPlayer)).toHaveLength(1);
  const [frame] = page.frames().filter(isPlayer);
  expect(new URL(frame.url()).searchParams.get('origin')).toBe(pages.host.origin);
  await frame.waitForFunction('received.some(({ func }) => func === "playVideo")');
});

test('a page that forbids the frame, and one that removes it at once, are left in peace', async () => {
  const warnings: string[] = [];
  // The browser may warn about messages that can't be delivered to a blocked frame. None may show
  // during the three seconds that run below.
  page.on('console', (message) => message.type() === 'warning' && warnings.push(message.text()));
  await page.clock.install();
  await openOtherPage(`${describePolicy("frame-src 'none'")}
    <div id="player"></div>
    <script>var onZuvioIframeAPIReady = () => { player = new ZV.Player('player'); };</script>`);
  await page.waitForFunction('window.player');
  await page.clock.runFor(3000);
  expect(warnings).toEqual([]);
  await page.evaluate('player.destroy()');
  // A page can't list its own listeners, so the test asks the browser's debugging protocol for
  // those on `window`. None for "load" may remain after `destroy`.
  const session = await page.context().newCDPSession(page);
  const { result } = await session.send('Runtime.evaluate', { expression: 'window' });
  const { listeners } = await session.send('DOMDebugger.getEventListeners', { objectId: result.objectId! });
  const ownTypes = listeners.map(({ type }) => type).filter((type) => type === 'load' || type === 'message');
  // Only one listener for messages is left, which all players of the page share.
  expect(ownTypes).toEqual(['message']);
});

test('several players on one frame all work, and the frame goes with the last', async () => {
  await openOtherPage(`
    <div id="place"></div>
    <script>
      var heard = [];
      var place = document.getElementById('place');
      var addPlayer = (name, element) => new ZV.Player(element, {
        events: {
          onReady: ({ target }) => heard.push(name + ' ready ' + target.getDuration()),
          onStateChange: ({ data }) => heard.push(name + ' ' + data),
        },
      });
      var onZuvioIframeAPIReady = () => {
        one = addPlayer('one', 'place');
        two = addPlayer('two', 'place');
      };
    </script>`);
  const frame = await ActedFrame.find(page, 'place');
  await expect.poll(readHeard).toEqual(['one ready 60', 'two ready 60']);
  await frame.send('infoDelivery', { duration: 30 });
  for (const state of [3, 1]) await frame.send('onStateChange', state);
  await expect.poll(readHeard).toEqual(['one 3', 'two 3', 'one 1', 'two 1']);
  // Creates a player on the original element, which the frame has replaced: frameworks keep a reference to it.
  await page.evaluate('three = addPlayer("three", place)');
  // The new player at once gets "ready", with the length 30, and the present state 1, although the
  // frame sends nothing new. The other two don't hear these again.
  await expect.poll(readHeard).toEqual(['three ready 30', 'three 1']);
  await frame.takeCommands(6);

  await page.evaluate('three.destroy(); one.playVideo(); one.destroy(); two.pauseVideo()');
  // Destroying "three" and "one" must not take the frame from "two". The command of "one" was
  // given before its end and still arrives.
  expect(await frame.takeCommands(2)).toEqual(['playVideo', 'pauseVideo']);
  await frame.send('onStateChange', 2);
  await expect.poll(readHeard).toEqual(['two 2']);
  expect(await page.evaluate('ZV.get("place") === two')).toBe(true);
  await page.evaluate('two.destroy()');
  // With the last player the frame goes, and the original element is back in the document.
  expect(await page.evaluate('[place.isConnected, document.querySelector("iframe")]')).toEqual([true, null]);
});

test('the time runs on between reports, for a second at most and not beyond the end', async () => {
  await openOtherPage('<div id="player" class="zv-player" data-videoid="zvSampleAll"></div>');
  const frame = await ActedFrame.find(page);
  await page.waitForFunction('ZV.get("player").getCurrentTime');
  // Stops the clock at 1000 seconds, so that the time between the report and the reading doesn't
  // blur the results.
  await page.evaluate('Date.now = () => 1000_000');
  const readTime = async (reported: object) => {
    await frame.send('infoDelivery', { currentTime: 10, playbackRate: 2, ...reported });
    return page.evaluate<number>('ZV.get("player").getCurrentTime()');
  };
  // The report is 0.3 seconds old at double speed: 10 + 0.3 * 2 = 10.6.
  expect(await readTime({ playerState: 1, currentTimeLastUpdated_: 999.7 })).toBeCloseTo(10.6);
  // Five seconds at double speed would add 10, but the limit is one second of the video's time,
  // which gives 11. The next report lies 3 seconds in the future and must not turn the time back.
  expect(await readTime({ playerState: 1, currentTimeLastUpdated_: 995 })).toBe(11);
  expect(await readTime({ playerState: 1, currentTimeLastUpdated_: 1003 })).toBe(10);
  expect(await readTime({ playerState: 2, currentTimeLastUpdated_: 999.7 })).toBe(10);
  // The sum would again be 10.6, but the video ends at 10.2.
  expect(await readTime({ playerState: 1, currentTimeLastUpdated_: 999.7, duration: 10.2 })).toBe(10.2);
});

test('players of different sites, and one whose frame gets its address later, find their frames', async () => {
  await openOtherPage(`
    <div id="one"></div>
    <div id="two"></div>
    <iframe id="three"></iframe>
    <script>
      var onZuvioIframeAPIReady = () => {
        new ZV.Player('one');
        new ZV.Player('two', { host: 'https://other.example' });
        new ZV.Player('three');
        document.getElementById('three').src = '${pages.service.origin}/embed/zvSampleAll';
      };
    </script>`);
  // `playVideo` appears on a player only after its frame has answered. It thus shows that messages
  // go to the right origin, even for the frame that had no address when its player was made.
  await page.waitForFunction('["one", "two", "three"].every((id) => ZV.get(id)?.playVideo)');
});

test('a player that never answers is loaded again, but not a frame that may play without a word', async () => {
  const loads: Record<string, number> = {};
  const getSource = (id: string) =>
    `src="${pages.service.origin}/embed/${id}?enablejsapi=1&origin=${encodeURIComponent(pages.host.origin)}"`;
  await page.route('**/embed/**', (route) => {
    const [name] = /(?<=embed\/)\w+/.exec(route.request().url())!;
    loads[name] = (loads[name] ?? 0) + 1;
    // An empty document never answers. The count of loads by name then shows which frames the page
    // has tried again.
    return route.fulfill({ contentType: 'text/html', body: '' });
  });
  await stopPageTime(page);
  await openOtherPage(`
    <div id="lost"></div>
    <iframe id="silent" src="${pages.service.origin}/embed/silent"></iframe>
    <iframe id="locked" sandbox="allow-scripts" ${getSource('locked')}></iframe>
    <iframe id="covered" srcdoc="Click to play" ${getSource('covered')}></iframe>
    <script>
      var onZuvioIframeAPIReady = () =>
        ['lost', 'locked', 'covered', 'silent'].forEach((id) => new ZV.Player(id, { videoId: id }));
    </script>`);
  // The player "silent" is made last, so all four exist once it is found.
  await page.waitForFunction('window.ZV?.get?.("silent")');
  const waitAndCount = async (ms = 1000) => {
    await page.clock.runFor(ms);
    return loads.lost;
  };
  await page.evaluate("dispatchEvent(new Event('online'))");
  // Small steps of one millisecond keep the timer for the next attempt from running as well. The
  // event "online" is thus shown to cause the second load, and passing time the third.
  await expect.poll(() => waitAndCount(1)).toBe(2);
  await expect.poll(waitAndCount).toBe(3);
  // "covered" isn't listed, because `srcdoc` takes precedence over `src` and its address is never
  // fetched. It and the other two could be playing without saying so, and loading them again would
  // interrupt the viewer.
  expect(loads).toEqual({ lost: 3, silent: 1, locked: 1 });
});

test('only the service may speak for a player', async () => {
  await page.route('**/embed/**', (route) => route.fulfill({ contentType: 'text/html', body: '' }));
  await openOtherPage('<div id="player" class="zv-player" data-videoid="zvSampleAll"></div>');
  await page.waitForSelector('iframe');
  const forged = JSON.stringify({ event: 'initialDelivery', info: { apiInterface: ['playVideo'] }, id: 1 });
  // The message is already a JSON string. Turning it into JSON once more makes it a string literal
  // that can stand in the evaluated script.
  const post = `postMessage(${JSON.stringify(forged)}, '*')`;
  const hasMethod = () => page.evaluate('"playVideo" in ZV.get("player")');
  // The page sends the message to itself, with content and id that would fit. After the pause the
  // player must not have taken it. The same text sent from the frame works, so the sender alone
  // makes the difference.
  await page.evaluate(post);
  await letPageRun(page, 50);
  expect(await hasMethod()).toBe(false);
  await page.frames()[1].evaluate(`parent.${post}`);
  await expect.poll(hasMethod).toBe(true);
});
