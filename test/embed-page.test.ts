import type { Page, Route } from 'playwright';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { coreScripts } from '../src/embed/core-scripts';
import { launchBrowser } from './launch-browser';
import { type LocalPages, openLocalPages } from './local-pages';
import { stopPageTime } from './page-time';

let pages: LocalPages;
let page: Page;
/** The errors that the browser has written to the console. */
let complaints: string[];

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());

beforeEach(async () => {
  // The old page is closed before the log is emptied; otherwise its last requests could turn up in
  // the log of the next test. There is no page yet before the first test.
  await page?.close();
  pages.service.behave();
  // Empties the array in place, so the service goes on writing to the same one.
  pages.service.requests.length = 0;
  await openPage();
});

async function openPage(browser = pages.browser, userAgent?: string): Promise<void> {
  page = await browser.newPage({ viewport: { width: 1080, height: 800 }, userAgent });
  complaints = [];
  page.on(
    'console',
    (message) => message.type() === 'error' && complaints.push(`${message.text()} ${message.location().url}`),
  );
  // Errors that no script has caught come by this event and not as console messages, so both are
  // collected.
  page.on('pageerror', (error) => complaints.push(error.message));
  // The proxy accepts a method of any name and notes the name with its values, joined by spaces: a
  // call of `onPlayerStateChange` with 1 and "hd1080" becomes "onPlayerStateChange 1 hd1080". Init
  // scripts run in each frame, but the tests read the list of the app's page.
  await page.addInitScript(`
    window.heard = [];
    window.injectedObject = new Proxy({}, { get: (_, name) => (...values) => heard.push([name, ...values].join(' ')) });
  `);
}

const measure = (query = '', waitUntil?: 'commit') => page.goto(`${pages.host.origin}/test${query}`, { waitUntil });
/** Opens the app's page, but doesn't wait for its files, which may never arrive. */
const startMeasuring = (query?: string) => measure(query, 'commit');
/**
 * Compares only the beginning of a line, so a caller may leave out the quality. The text is put
 * between single quotes and must not contain one.
 */
const waitToHear = (text: string) => page.waitForFunction(`heard.some((line) => line.startsWith('${text}'))`);
/**
 * Lines that are not about states become empty strings and leave only their spaces. "onPlayerReady
 * 60" followed by the states 3 and 1 gives " 3 1", which is why the patterns allow for several
 * spaces.
 */
const getStates = () => page.evaluate<string>(`heard.map((line) => /StateChange (-?\\d)/.exec(line)?.[1]).join(' ')`);

test('the app hears of a whole playback, and nothing is asked for in vain', async () => {
  await measure();
  await waitToHear('onPlayerReady 60');
  await waitToHear('onPlayerStateChange 1 hd1080');
  // The app hears of "buffering" (3) and "playing" (1). Both may occur several times, because a busy machine may not
  // keep up with 1080p at first.
  expect((await getStates()).trim()).toMatch(/^3 +(-1 +)?1( +3 +1)*$/);
  expect(await page.evaluate('heard.join()')).toMatch(
    /^onPlayerReady 60(\.\d+)?,onPlayerStateChange 3 (hd1080|unknown)/,
  );
  // One second before the end of the 60, so that the end comes soon. State 0 means that the video
  // has ended.
  await page.evaluate('player.seekTo(59, true)');
  await waitToHear('onPlayerStateChange 0 hd1080');
  expect(complaints).toEqual([]);
  // The log of the service is checked besides the console, so that a request that failed and was
  // quietly repeated is noticed, too.
  expect(pages.service.requests.filter(({ status }) => status >= 400)).toEqual([]);
});

test('every quality plays in its own format from the first request on, however slow an earlier visit was', async () => {
  // Imitates what the player has stored about a very slow connection. The measurements are JSON
  // inside JSON, and the line after next encodes the whole once more to make it a string literal
  // in the script.
  const record = { data: JSON.stringify({ delay: 2, stall: 0.0001, byterate: 3000, init: 1 }), creation: Date.now() };
  const text = JSON.stringify({ ...record, expiration: Date.now() + 1e9 });
  // Init scripts run on each navigation, so the slow record is back before every one of the three
  // visits.
  await page.addInitScript(`localStorage.setItem('zv-player-bandwidth', ${JSON.stringify(text)})`);
  for (const [quality, itag] of Object.entries({ hd1080: '137', hd720: '136', large: '135' })) {
    // Leaves the previous page, which would go on sending requests.
    await page.goto('about:blank');
    pages.service.requests.length = 0;
    await measure(`?quality=${quality}`);
    await waitToHear(`onPlaybackQualityChange ${quality}`);
    await waitToHear(`onPlayerStateChange 1 ${quality}`);
    const queries = pages.service.getRequests('media').map(({ url }) => url.searchParams);
    const videos = queries.filter((query) => query.get('mime')?.startsWith('video'));
    // The set has to consist of this one format. A single request for a lower quality at the
    // start, before a switch to the right one, would add a second entry.
    expect(new Set(videos.map((query) => query.get('itag')))).toEqual(new Set([itag]));
  }
});

test('a video without sound streams at the preset quality to its very end', async () => {
  await measure('?videoID=zvSilent&quality=hd720');
  await waitToHear('onPlayerStateChange 1 hd720');
  await page.evaluate('player.seekTo(58, true)');
  await waitToHear('onPlayerStateChange 0 hd720');
  // The time must be the full 60 and not the end of the last piece that was loaded.
  expect(await page.evaluate('player.getCurrentTime()')).toBe(60);
  const itags = pages.service.getRequests('media').map(({ url }) => url.searchParams.get('itag'));
  // Only the video's format may appear, which shows that nothing was requested for the missing
  // sound.
  expect([new Set(itags), complaints]).toEqual([new Set(['136']), []]);
});

test('in the web view of an Android app, AV1 beside other codecs plays at the preset quality', async () => {
  // The user agent is fixed when a page is created, so the page from `beforeEach` can't be used
  // here.
  await page.close();
  const device = 'Mozilla/5.0 (Linux; Android 13; Pixel 6; wv) AppleWebKit/537.36 (KHTML, like Gecko)';
  await openPage(pages.browser, `${device} Version/4.0 Chrome/120.0.0.0 Mobile Safari/537.36`);
  await measure('?videoID=zvSampleAv1');
  await waitToHear('onPlayerStateChange 1 hd1080');
  const itags = pages.service.getRequests('media').map(({ url }) => url.searchParams.get('itag'));
  // One format for the picture and one for the sound: a request in any of the other codecs that
  // the video offers would make the set larger.
  expect(new Set(itags)).toEqual(new Set(['399', '251']));
});

test('a browser that plays nothing by itself: the app hears so, and the viewer starts the video', async () => {
  // A browser of its own, started without extra arguments, so that its usual rules for autoplay
  // hold.
  const browser = await launchBrowser([]);
  try {
    await openPage(browser);
    // Waits for a message in the console, because Chromium treats a script that the test runs in the page as a click of
    // the viewer, and would then let the video play.
    const refusal = page.waitForEvent('console', (message) => message.text().startsWith('onPlayerStateChange -1'));
    // The wait for the message was set up before this line, so a refusal that comes early is not
    // missed.
    await measure();
    await refusal;
    await waitToHear('onPlayerStateChange -1');
    expect(await page.evaluate('player.getPlayerState()')).toBe(-1);
    // A real click counts as an action of the viewer, after which the browser lets the video play
    // with sound.
    await page.mouse.click(500, 300);
    await page.evaluate('player.playVideo()');
    await waitToHear('onPlayerStateChange 1 hd1080');
  } finally {
    await browser.close();
  }
});

test('the first picture is there before the player, which goes on with it', async () => {
  // Stops the page's clock, so that no time limit of the player ends while a busy machine works.
  await page.clock.install();
  // The page's clock can only be moved forward, hence a moment slightly ahead of now.
  await page.clock.pauseAt(Date.now() + 1000);
  await measure();
  const describePicture = () =>
    page.frames()[1].evaluate(() => {
      // Gives null or false until a picture can be shown, and an object afterwards, so the poll
      // below goes on until the video has data.
      const element = document.querySelector('video');
      const isInPlayer = Boolean(element?.closest('.html5-video-player'));
      return element && element.readyState > 2 && { isInPlayer, source: element.src };
    });
  await expect.poll(describePicture, { timeout: 10_000 }).toMatchObject({ isInPlayer: false });
  const picture = await describePicture();
  // From here on the player may start. It has to take over the very same source, and the
  // comparison below fails if it loads the video anew.
  await page.clock.resume();
  await waitToHear('onPlayerStateChange 1 hd1080');
  expect(await describePicture()).toEqual({ ...picture, isInPlayer: true });
  // Requests from byte 0 on happen once per format, 137 for the picture and 251 for the sound. A
  // player that started over would send them again.
  const media = pages.service.requests.filter(({ url }) => url.searchParams.get('range')?.startsWith('0-'));
  expect(media.map(({ url }) => url.searchParams.get('itag'))).toEqual(['137', '251']);
});

test.each([
  { when: 'after the first media on a fast network', pageTime: 0, links: 0 },
  { when: 'together with the first media on a slow network', pageTime: 50, links: 3 },
])('the core is requested $when', async ({ pageTime, links }) => {
  await page.clock.install();
  await page.clock.pauseAt(Date.now() + 1000);
  // Replaces the browser's timing of the page, so that its answer seems to have taken 0 or 50 ms.
  // The player's page takes a network for fast or slow by this time.
  await page.addInitScript((ms) => {
    const responseStart = Date.now();
    Object.defineProperty(performance, 'timing', { value: { responseStart, responseEnd: responseStart + ms } });
  }, pageTime);
  let answerMedia = () => {};
  const whenAnswered = new Promise<void>((resolve) => {
    answerMedia = resolve;
  });
  // Holds all media back, so that the links can be counted before the first piece has arrived.
  await page.route('**/videoplayback*', async (route) => {
    await whenAnswered;
    await route.continue();
  });
  await measure();
  await expect.poll(() => page.frames()[1].evaluate('document.readyState')).toBe('complete');
  const countCoreLinks = () => page.frames()[1].locator('link[href*="/core-"]').count();
  // The clock still stands, so a link that is there now was not added by a timer: none on a fast
  // network, three on a slow one.
  expect(await countCoreLinks()).toBe(links);
  await page.clock.resume();
  // The media is still held back. On the fast network, too, the three links must come after some
  // time, so a slow server can't block the core for good.
  await expect.poll(countCoreLinks).toBe(3);
  answerMedia();
  await waitToHear('onPlayerStateChange 1');
});

test.each([
  { problem: 'an unknown video', query: '?videoID=unknown', code: 150 },
  { problem: 'a video that may not be embedded', query: '?videoID=zvForbidden', code: 150 },
  { problem: 'a refused request', fault: { status: 400 }, code: 5 },
  { problem: 'a service that is down', fault: { status: 503 }, code: 5 },
  { problem: 'no video', query: '?videoID=', code: 2 },
  { problem: 'a device without codecs', script: "HTMLMediaElement.prototype.canPlayType = () => ''", code: 5 },
])('the app hears of $problem, and the frame plays the next one', async ({ query, fault, script, code }) => {
  if (script) await page.addInitScript(script);
  // Without a `count` the fault lasts until `behave` is called, so repeated requests fail as well
  // and the player has to give up.
  if (fault) pages.service.misbehave({ kind: 'videoinfo', ...fault });
  await page.clock.install();
  await measure(query);
  const listen = async () => {
    // Lets time pass in the page, because the player repeats its request only every few seconds.
    await page.clock.runFor(500);
    return page.evaluate('heard');
  };
  await expect.poll(listen).toContain(`onPlayerError ${code}`);
  // The service works again, and the same frame must play the next video from 20 seconds on
  // without being reloaded.
  pages.service.behave();
  await page.evaluate("player.loadVideoById('zvSampleAll', 20)");
  await waitToHear('onPlayerStateChange 1');
  expect(await page.evaluate('player.getCurrentTime()')).toBeGreaterThanOrEqual(20);
});

test.each([
  { trouble: 'a service that is down', answer: { status: 503 } },
  {
    trouble: 'the page of a network',
    answer: { contentType: 'text/html', body: '<a href="?a=1&status=ok">Log in</a>' },
  },
])('the app hears of $trouble in time, and that the video plays after all', async ({ answer }) => {
  // The route replaces all answers about the video. The network's page contains "status=ok", yet
  // it must not pass for an answer of the service.
  await page.route('**/get_video_info*', (route) => route.fulfill(answer));
  await page.clock.install();
  const start = Date.now();
  await startMeasuring();
  const listen = async () => {
    await page.clock.runFor(500);
    return page.evaluate<string[]>('heard');
  };
  // The list must hold the error and nothing else: the player may not call itself ready before it
  // knows the video.
  await expect.poll(listen).toEqual(['onPlayerError 5']);
  // Measured by the page's clock, which each poll moves on by half a second. The app has to be
  // told within 20 of the page's seconds.
  expect((await page.evaluate<number>('Date.now()')) - start).toBeLessThan(20_000);
  // The app does nothing more from here. The player must have gone on asking by itself, and its
  // ready message has to follow directly after the error.
  await page.unroute('**/get_video_info*');
  await expect.poll(listen).toContain('onPlayerStateChange 1 hd1080');
  expect(await page.evaluate('heard[1]')).toMatch(/^onPlayerReady 60/);
});

/** Makes the requests for a script fail. The default is two requests, because some scripts are also preloaded. */
const loseScript = (name: string, times = 2) => page.route(`**/${name}*`, (route) => route.abort(), { times });
/** Makes a script arrive empty. Browsers fire "load" for such a file, too. */
const emptyFile = (name: string) =>
  page.route(`**/${name}*`, (route) => route.fulfill({ contentType: 'text/javascript', body: '' }), { times: 4 });
/**
 * The handler neither answers nor fails the request, so the page gets no "load" and no "error"
 * event and can notice the loss only by the time that passes. A second request goes through.
 */
const silenceScript = (name: string) => page.route(`**/${name}`, () => {}, { times: 1 });

test.each([
  { lost: 'the loader of the scripting interface', lose: () => loseScript('player_api') },
  { lost: 'the scripting interface', lose: () => loseScript('www-widgetapi.js') },
  {
    lost: 'the page in the frame, while the app talks in its own page,',
    lose: async () => {
      // Only the first request for the frame's page fails. Meanwhile the app's page sends messages
      // to itself, which must not be mistaken for a sign of life from the frame.
      pages.service.misbehave({ kind: 'embed', status: 503, count: 1 });
      await page.addInitScript("if (window === top) setInterval(() => postMessage('{}', '*'), 100)");
    },
  },
  { lost: 'the script of that page', lose: () => loseScript('www-embed-player-rest.js') },
  { lost: 'the script of that page, which comes empty,', lose: () => emptyFile('www-embed-player-rest.js') },
  { lost: 'the player script, which comes empty,', lose: () => emptyFile('core-player.js') },
  { lost: 'the player script, for a minute,', lose: () => loseScript('core-player.js', 9) },
  { lost: 'the player script, without a word,', lose: () => silenceScript('core-player.js') },
  {
    lost: 'the player script, with those on which it stands,',
    // Nine failures for each script outlast a few quick attempts, so the page has to keep trying
    // for longer.
    lose: () => Promise.all(coreScripts.map((name) => loseScript(name, 9))),
  },
  { lost: 'the lowest script, which comes empty,', lose: () => emptyFile('core-media.js') },
  {
    lost: 'the answer about the video',
    lose: () => pages.service.misbehave({ kind: 'videoinfo', noAnswer: true, count: 1 }),
  },
  { lost: 'what reads its manifest', lose: () => silenceScript('manifests.js'), query: '?videoID=zvManifest' },
])('$lost gets lost, which only delays the start', async ({ lose, query }) => {
  await page.clock.install();
  await lose();
  await startMeasuring(query);
  const listen = async () => {
    // Each poll moves the page on by a second, so waiting times that would take minutes pass
    // within the test.
    await page.clock.runFor(1000);
    return getStates();
  };
  await expect.poll(listen).toMatch(/1$/);
});

test.each([
  { how: 'with an error', lose: () => loseScript('www-embed-player-rest.js', 1) },
  { how: 'without a word', lose: () => silenceScript('www-embed-player-rest.js') },
])('a frame that no page looks after plays, too, when its script gets lost $how', async ({ lose }) => {
  await page.clock.install();
  await lose();
  // The frame's address is opened directly. No surrounding page can reload it here, so it has to
  // fetch its script again by itself.
  await page.goto(`${pages.service.origin}/embed/zvSampleAll?autoplay=1`, { waitUntil: 'commit' });
  const getState = async () => {
    await page.clock.runFor(1000);
    // Undefined until the player exists, so the poll simply goes on.
    return page.evaluate("document.querySelector('.html5-video-player')?.getPlayerState()");
  };
  await expect.poll(getState).toBe(1);
});

test.each([
  { name: 'core-player.js', brings: 'window.zv?.player?.Application?.create' },
  { name: 'ux.js', brings: 'Object.values(window.zv?.player?.modules_ ?? {})[0]?.ux' },
])('a silent $name is asked for again, and does nothing when it comes after all', async ({ name, brings }) => {
  let answer = () => {};
  await page.route(
    `**/${name}`,
    (route) => {
      // Keeps the first request open and remembers how to let it through later. The route serves
      // once, so the second request is answered at once.
      answer = () => route.continue();
    },
    { times: 1 },
  );
  await page.clock.install();
  await startMeasuring();
  const isThere = async () => {
    await page.clock.runFor(1000);
    return page.frames()[1]?.evaluate(`Boolean(${brings})`);
  };
  await expect.poll(isThere).toBe(true);
  const frame = page.frames()[1];
  // Remembers the object that the second request has brought and watches the first script element
  // of that name, in order to notice when the late file has run.
  await frame.evaluate(`
    first = ${brings};
    isLate = false;
    script = Array.from(document.scripts).find(({ src }) => src.endsWith('${name}'));
    script.onload = () => (isLate = true);
  `);
  answer();
  await frame.waitForFunction('isLate');
  // Compares the objects themselves. If the late script ran its code again, it would put a new
  // object in place of the first, under a player that already uses it.
  expect(await frame.evaluate(`first === ${brings}`)).toBe(true);
});

test('a frame whose page failed while the network was away is loaded again as soon as that is back', async () => {
  // With the page's time at rest no timer can reload the frame, so the new request must come from
  // the "online" event.
  await stopPageTime(page);
  await page.route('**/embed/**', (route) => route.abort('internetdisconnected'), { times: 1 });
  const failure = page.waitForEvent('requestfailed', (request) => request.url().includes('/embed/'));
  await startMeasuring();
  await failure;
  await page.evaluate("dispatchEvent(new Event('online'))");
  // The aborted request did not reach the service, so the one in its log is the second attempt.
  await expect.poll(() => pages.service.getRequests('embed')).toHaveLength(1);
});

test('the text of a media server that is busy at first never counts as media', async () => {
  const refuse = (route: Route) => {
    // Without these headers the browser would hide the answer from the page's script, and its text
    // could not be taken for media at all. Requests with credentials need the exact origin here.
    // The body is 400 × 7 = 2800 bytes long, enough to look like a piece of a file.
    const headers = {
      'access-control-allow-origin': pages.service.origin,
      'access-control-allow-credentials': 'true',
      'content-type': 'video/mp4',
    };
    return route.fulfill({ status: 503, headers, body: 'Sorry. '.repeat(400) });
  };
  await page.route('**/videoplayback*', refuse, { times: 1 });
  await measure();
  await waitToHear('onPlayerStateChange 1 hd1080');
});

test('a byte more than the page has asked for costs no quality', async () => {
  const addByte = (body: unknown) => Buffer.concat([body as Buffer, Buffer.alloc(1)]);
  // Lengthens the first two media answers by a zero byte, so that they no longer fit the range
  // that was asked for.
  pages.service.misbehave({ kind: 'media', count: 2, change: (answer) => ({ ...answer, body: addByte(answer.body) }) });
  await measure('?videoID=zvSampleAll&quality=large');
  await page.waitForFunction('window.player?.getCurrentTime?.() > 6');
  // One line means that the quality was announced once and not lowered afterwards.
  expect(await page.evaluate("heard.filter((line) => line.startsWith('onPlaybackQuality'))")).toHaveLength(1);
});

test('a frame whose script takes its time has spoken, and is not loaded again', async () => {
  await page.clock.install();
  let answer = () => {};
  await page.route('**/www-embed-player-rest.js', (route) => {
    answer = () => route.continue();
  });
  await startMeasuring();
  await page.waitForFunction('window.player?.getIframe');
  // Eight seconds pass in which the frame's page is there but its main script is not. The page
  // around it must wait and not load the frame a second time.
  await page.clock.runFor(8000);
  answer();
  const listen = async () => {
    await page.clock.runFor(500);
    return getStates();
  };
  await expect.poll(listen).toMatch(/1$/);
  expect(pages.service.getRequests('embed')).toHaveLength(1);
});

test.each(['', '<!DOCTYPE html><style>html, body, #player { height: 100% }</style>'])(
  'the player fills its frame, though the page has margins and only says "%s"',
  async (head) => {
    // Builds a bare page around the settings of the real one. The pattern's dot stops at the line
    // break, so it takes exactly the line that sets `zv`.
    await page.route('**/embed/**', async (route) => {
      const body = await (await route.fetch()).text();
      const [settings] = /var zv = .*/.exec(body)!;
      const scripts = `<script>${settings}</script><script src="/zvs/jsbin/www-embed-player.js"></script>`;
      await route.fulfill({ body: `${head}<div id="player"></div>${scripts}<script>writeEmbed()</script>` });
    });
    // With this width of the page, the height of the player's frame is a whole number of pixels.
    await page.setViewportSize({ width: 960, height: 800 });
    await measure();
    await waitToHear('onPlayerStateChange 1');
    const [frame, player] = [page.locator('#player'), page.frameLocator('#player').locator('.html5-video-player')];
    // Playwright gives both boxes relative to the main page, also for the element inside the
    // frame, so they can be compared directly.
    await expect.poll(() => player.boundingBox()).toEqual(await frame.boundingBox());
  },
);

test('while the player script is on its way the page asks for the video, and for nothing twice', async () => {
  const { service } = pages;
  await page.route('**/core-player.js', async (route) => {
    // The player script is let through only after the request for the video has reached the
    // service. If the page waited for the script first, this would fail.
    await expect.poll(() => service.getRequests('videoinfo').length).toBe(1);
    await route.continue();
  });
  await measure();
  await waitToHear('onPlayerStateChange 1');
  const asked = [...service.getRequests('script'), ...service.getRequests('videoinfo')].map(({ url }) => url.pathname);
  // Compares the list with itself after duplicates have been removed, so a script or an answer
  // that was asked for twice makes it longer than its counterpart.
  expect(asked).toEqual([...new Set(asked)]);
});

test.each([
  { brings: 'settings of the viewer', args: { cco: '1', rco: '1', co_rel: '1', enable_safety_mode: '1', hl: 'de' } },
  { brings: 'texts', args: { oauth_token: 't', forced_experiments: '7', revocable_unlisted_token: 'u' } },
  { brings: 'a text that is too long', args: { embed_config: 'x'.repeat(600) } },
  { brings: 'a style', args: { ps: 'gaming' } },
  { brings: 'a visitor', args: { visitor_data: 'v', send_visitor_id_header: '1' } },
  { brings: 'an ad', args: { adformat: '1_5' } },
  {
    brings: 'unusual values',
    args: { kids_age_up_mode: 'x', vnd: '0', slot_pos: '01', cc_load_policy: '01', authuser: 0, content_v: 'abc' },
  },
  { brings: 'the settings of phones', args: { is_html5_mobile_device: '1', iv_load_policy: '2' } },
])('where the service brings $brings, the video is asked for once, too', async ({ args }) => {
  await page.route('**/embed/**', async (route) => {
    const response = await route.fetch();
    // Removes the outer braces and puts the rest in front of the page's own arguments:
    // {"ps":"gaming"} becomes "ps":"gaming" and a comma. If the page already has a value of that
    // name, its own comes later and wins.
    const body = (await response.text()).replace('"args":{', `"args":{${JSON.stringify(args).slice(1, -1)},`);
    await route.fulfill({ response, body });
  });
  await measure();
  await waitToHear('onPlayerStateChange 1');
  const requests = pages.service.getRequests('videoinfo').map(({ url }) => Object.fromEntries(url.searchParams));
  // The app must not hear of state 5, which means that the video was stopped.
  expect(await getStates()).not.toContain('5');
  // The page asks before the player is there, and its request must be good enough for the player
  // to use, or a second one would follow. The size is that of the frame: 1080 × 9 / 16 = 607.5,
  // rounded to 608.
  expect(requests).toEqual([expect.objectContaining({ lact: expect.any(String), width: '1080', height: '608' })]);
});

test('a token and whatever else the address brings go with the one request for the video', async () => {
  const { service } = pages;
  // The stored value is JSON inside JSON again: a list of tokens by video, with a time of expiry
  // that still lies ahead.
  const text = JSON.stringify({ data: '{"zvSampleAll":"token"}', expiration: Date.now() + 1e9 });
  await page.addInitScript(`localStorage.setItem('zv-player-two-stage-token', ${JSON.stringify(text)})`);
  await page.goto(`${service.origin}/embed/zvSampleAll?autoplay=1&autonav=1&authuser=0&embed_config={}&c=WEB_EMBED`);
  await page.waitForFunction("document.querySelector('video')?.readyState > 0");
  // The list has one entry per request, so this checks the token and that there was a single
  // request.
  expect(service.getRequests('videoinfo').map(({ url }) => url.searchParams.get('tst'))).toEqual(['token']);
});

test('a page without the scripting interface talks to its frame once that has loaded, and is heard', async () => {
  const query = `autoplay=1&vq=hd720&enablejsapi=1&origin=${encodeURIComponent(pages.host.origin)}`;
  // This page speaks to the frame by plain messages. It says that it is listening and at once
  // sends a command, both as soon as the frame has loaded, when the player may not be there yet.
  pages.host.pages.set(
    '/plain',
    `<!DOCTYPE html><link rel="icon" href="data:,">
    <script>
      var told = [];
      onmessage = ({ data }) => told.push(JSON.parse(data));
      var talk = ({ target }) => {
        for (const message of [{ event: 'listening' }, { event: 'command', func: 'pauseVideo' }]) {
          target.contentWindow.postMessage(JSON.stringify({ ...message, id: 1, channel: 'widget' }), '*');
        }
      };
    </script>
    <iframe src="${pages.service.origin}/embed/zvSampleAll?${query}" allow="autoplay" onload="talk(event)"></iframe>`,
  );
  await page.goto(`${pages.host.origin}/plain`);
  await page.waitForFunction("told.some(({ event }) => event === 'onReady')");
  // State 2 means paused. Since the video starts by itself, the early command must have been kept
  // and carried out.
  await page.waitForFunction('told.some(({ info }) => info?.playerState === 2)');
});

test('another page steers the player through the scripting interface', async () => {
  // The empty icon keeps the browser from asking for one, which could end up among the complaints.
  pages.host.pages.set(
    '/other',
    `<!DOCTYPE html><link rel="icon" href="data:,"><div id="place"></div>
    <script>
      var states = [];
      var onZuvioIframeAPIReady = () => {
        player = new ZV.Player('place', {
          videoId: 'zvSampleAll',
          events: { onReady: () => (isReady = true), onStateChange: ({ data }) => states.push(data) },
        });
      };
    </script>
    <script src="${pages.service.origin}/player_api"></script>`,
  );
  await page.goto(`${pages.host.origin}/other`);
  await page.waitForFunction('window.isReady');
  await page.evaluate('player.setVolume(40).playVideo()');
  await page.waitForFunction('player.getPlayerState() === 1 && player.getCurrentTime() > 0.2');
  await page.evaluate('player.pauseVideo().seekTo(30, true)');
  // The player is paused, so its time has to stay at exactly 30 after the seek.
  await page.waitForFunction('player.getPlayerState() === 2 && player.getCurrentTime() === 30');
  expect(await page.evaluate('[player.getVolume(), player.isMuted(), player.getDuration()]')).toEqual([
    40,
    false,
    expect.closeTo(60, 1),
  ]);
  // The interface had replaced the placeholder with its frame. Afterwards the frame must be gone
  // and an element with the old id and tag be back.
  await page.evaluate('player.destroy()');
  expect(await page.evaluate('[document.querySelector("iframe"), document.getElementById("place").tagName]')).toEqual([
    null,
    'DIV',
  ]);
  expect(complaints).toEqual([]);
});

test('of a video that shows early, a page that mutes it as soon as it is ready hears nothing', async () => {
  pages.host.pages.set(
    '/muted',
    `<!DOCTYPE html><link rel="icon" href="data:,"><div id="place"></div>
    <script>
      var onZuvioIframeAPIReady = () => {
        const playerVars = { autoplay: 1, vq: 'hd720' };
        const events = { onReady: ({ target }) => target.mute() };
        player = new ZV.Player('place', { videoId: 'zvSampleAll', playerVars, events });
      };
    </script>
    <script src="${pages.service.origin}/player_api"></script>`,
  );
  // Notes for each frame whether a video was ever started with its sound on; once true, the note
  // stays true.
  await page.addInitScript(`
    const { play } = HTMLMediaElement.prototype;
    HTMLMediaElement.prototype.play = function () {
      window.isHeard ||= !this.muted;
      return play.call(this);
    };
  `);
  await page.goto(`${pages.host.origin}/muted`);
  await page.waitForFunction('window.player?.getPlayerState?.() === 1');
  // Must be false and not undefined, so the test also fails if the frame has not called `play` at
  // all.
  expect(await page.frames()[1].evaluate('isHeard')).toBe(false);
});

test('when the page goes, the player ends with a last report', async () => {
  await measure();
  await waitToHear('onPlayerStateChange 1');
  // The wait begins before the frame is sent away, because the report is sent while its page
  // unloads.
  const report = page.waitForRequest(/\/api\/stats\/watchtime/);
  await page.evaluate("document.querySelector('iframe').src = 'about:blank'");
  await report;
});
