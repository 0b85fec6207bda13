/*
 * Drives a player embedded in a host page together with two TVs of the local service, and checks
 * that each side follows the other. The page acts through the player's API or its menus in the
 * frame, and a TV through forms posted to the service, which also tells the TV's state. Changes
 * need time to travel between them, so most checks poll. The helpers use the shared `page` and
 * `frame`, which are set anew before each test and which some tests point elsewhere. The tests
 * must run one after another, because they share the TVs.
 */
import type { FrameLocator, Page } from 'playwright';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;
let page: Page;
let frame: FrameLocator;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());
afterEach(async () => {
  // Opens an empty page before closing the tab. Without this, the player's last messages would get lost, and the TVs
  // would list the player as connected for another minute.
  await page.goto('about:blank');
  // The TVs outlast the page, and a player left on one would spoil the next test's checks of
  // `remotes`. The limit is a little longer than the minute named above.
  for (const key of ['living-room', 'bedroom']) {
    await expect.poll(() => getTv(key), { timeout: 65_000 }).toMatchObject({ remotes: [] });
  }
  await page.close();
});

/**
 * Reads the TV in the living room if no key is given, so `expect.poll(getTv)` works without a
 * wrapper.
 */
const getTv = async (key = 'living-room') => (await fetch(`${pages.service.origin}/tv/${key}?status`)).json();
/**
 * Takes the fields as a query string: `command=seekTo&newTime=30` becomes two form fields. The
 * answer doesn't mean that the player has noticed the change, so callers poll for the effect.
 */
const pressOnTv = (form: string, key = 'living-room') =>
  fetch(`${pages.service.origin}/tv/${key}`, { method: 'POST', body: new URLSearchParams(form) });
/** Returns the player's state, as the host page sees it. */
const getState = () => page.evaluate<number>('player.getPlayerState()');
/**
 * While a TV plays, this is the time on the TV, although the element in the frame is paused. Tests
 * therefore seek on the TV and read the result here.
 */
const getTime = () => page.evaluate<number>('player.getCurrentTime()');
/**
 * Gives an empty text if no overlay is visible within half a second, because the failed lookup is
 * caught. Tests can thus compare "no TV" like any other text.
 */
const getOverlay = () =>
  frame
    .locator('.zvp-remote:visible')
    .innerText({ timeout: 500 })
    .catch(() => '');
/**
 * Looks at the element itself. `getState` can't tell where the video plays, because it also
 * returns 1 while only a TV is playing.
 */
const playsHere = () => frame.locator('video').evaluate((video: HTMLVideoElement) => !video.paused);

/**
 * Also takes "This computer", which ends the connection and brings the video back to the page.
 */
const playOn = (name: string) => chooseSetting('Play on', name);

async function chooseSetting(row: string, name: string): Promise<void> {
  // Clicks by an event, not by the mouse: on a busy machine, the bars could hide before the mouse has clicked.
  await frame.getByTitle('Settings').dispatchEvent('click');
  // A name given as text also matches a part of the label, so "Audio track" finds a row that shows
  // a count behind these words.
  await frame.getByRole('menuitem', { name: row }).click();
  await frame.getByRole('menuitemradio', { name }).click();
}

beforeEach(async () => {
  // Earlier tests may have left a TV switched off or without a network, so both are put right
  // before the page looks for them.
  await Promise.all(['living-room', 'bedroom'].map((key) => pressOnTv('power=on&network=on', key)));
  // A page made by the browser itself gets a context of its own, without cookies or storage from
  // earlier tests. What a reload finds again was therefore stored during the same test.
  page = await pages.browser.newPage({ viewport: { width: 640, height: 360 } });
  for (const key of ['living-room', 'bedroom']) await page.goto(`${pages.service.origin}/tv/${key}`);
  await page.goto(`${pages.host.origin}/test?VIDEOID=zvSampleAll`);
  frame = page.frameLocator('#player');
  await expect.poll(getTime).toBeGreaterThan(0);
  // Moves away from the start, so that a TV which takes over the position can be told from one
  // that begins at zero. Waits for playback first, and then until the new position is reached.
  await page.evaluate('player.seekTo(6, true)');
  await expect.poll(getTime).toBeGreaterThan(6);
});

test('a TV goes on with the video, is controlled from both ends, and hands it back', async () => {
  const { name } = pages.service.screens.getTv('living-room')!;
  await playOn(name);
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvSampleAll' });
  await expect.poll(getOverlay).toBe(`Playing on ${name}`);
  await expect.poll(getState).toBe(1);
  // State 1 alone would also fit a video that plays in the page. Only both values together show
  // that the TV took over the position and that the page fell silent.
  expect([(await getTv()).time > 6, await playsHere()]).toEqual([true, false]);

  await page.evaluate('player.pauseVideo()');
  await expect.poll(getTv).toMatchObject({ state: 'Paused' });
  await expect.poll(getState).toBe(2);
  // The browser plays the element, as from a picture-in-picture window. Only the TV must play.
  await frame.locator('video').evaluate((video: HTMLVideoElement) => video.play().catch(() => {}));
  // The TV was paused just before, so its new state shows that the start of the element was passed
  // on to it as a command.
  await expect.poll(getTv).toMatchObject({ state: 'Playing' });
  await expect.poll(playsHere).toBe(false);
  await pressOnTv('command=pause');
  await expect.poll(getState).toBe(2);
  await pressOnTv('command=play');
  await expect.poll(getState).toBe(1);
  await pressOnTv('command=seekTo&newTime=30');
  await expect.poll(getTime).toBeGreaterThan(30);
  await page.evaluate('player.setVolume(35)');
  await expect.poll(getTv).toMatchObject({ volume: 35 });
  const captions = frame.locator('.zvp-subtitles-button');
  await captions.dispatchEvent('click');
  // Accepts any text that isn't empty: it matters that the TV was given a track, not which one.
  await expect.poll(getTv).toMatchObject({ captions: expect.stringMatching(/./) });
  // Without a language, the command switches captions off, and with one it switches them on. Both
  // come from the TV, and the button in the page must follow.
  await pressOnTv('command=setSubtitlesTrack&videoId=zvSampleAll');
  await expect.poll(() => captions.getAttribute('aria-pressed')).toBe('false');
  await pressOnTv('command=setSubtitlesTrack&videoId=zvSampleAll&languageCode=de&languageName=German');
  await expect.poll(() => captions.getAttribute('aria-pressed')).toBe('true');

  // Another video starts on the TV. When the viewer returns, the page must show its own video, at the position that the
  // TV had reached in it.
  await pressOnTv('command=next');
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvMore00001' });
  // Makes the player so small that the settings button is hidden, but not the button for TVs.
  await page.evaluate('player.setSize(360, 203)');
  // Makes sure that the small layout is in force before the other button is tried.
  await frame.getByTitle('Settings').waitFor({ state: 'hidden' });
  await frame.getByTitle('Play on TV').dispatchEvent('click');
  await frame.getByRole('menuitemradio', { name: 'This computer' }).click();
  await expect.poll(getTv).toMatchObject({ remotes: [] });
  await expect.poll(getOverlay).toBe('');
  expect(await page.evaluate('player.getVideoData().title')).toBe('Clock, colours & tones');
  await page.evaluate('player.playVideo()');
  await expect.poll(playsHere).toBe(true);
  // The other video had just begun on the TV, so a time above 30 must belong to the page's own
  // video, which was moved there before.
  expect(await getTime()).toBeGreaterThan(30);
  // The German track was chosen on the TV. Its text must now appear in the page, so the choice has
  // come back with the video.
  await frame
    .getByText(/Sekunde \d/)
    .first()
    .waitFor();
});

test('a reload finds the TV again; a TV that is switched off leaves the video here', async () => {
  // Shows captions first, because the test could not see them disappear later if they had never
  // been there.
  await frame.locator('.zvp-subtitles-button').dispatchEvent('click');
  const captions = frame.locator('.caption-window', { hasText: 'Second' }).first();
  await captions.waitFor();
  // The video is paused here, yet the TV is expected to play it: choosing a TV also starts
  // playback.
  await page.evaluate('player.pauseVideo()');
  await playOn(pages.service.screens.getTv('bedroom')!.name);
  await expect.poll(() => getTv('bedroom')).toMatchObject({ state: 'Playing' });
  await captions.waitFor({ state: 'hidden', timeout: 5000 });
  // Goes straight from one TV to the other. The first must lose its remote, or two TVs would
  // follow the same player.
  await playOn(pages.service.screens.getTv('living-room')!.name);
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvSampleAll' });
  await expect.poll(() => getTv('bedroom')).toMatchObject({ remotes: [] });
  // Sets the position on the TV, so that the time after the reload shows whether the page has
  // taken it from there.
  await pressOnTv('command=seekTo&newTime=30');
  await expect.poll(getTime).toBeGreaterThan(30);

  await page.reload();
  await expect.poll(getOverlay, { timeout: 10_000 }).toContain('Playing on');
  await expect.poll(getTime).toBeGreaterThan(30);
  await expect.poll(getState).toBe(1);
  expect([(await getTv()).time > 30, await playsHere()]).toEqual([true, false]);

  await page.evaluate("player.loadVideoById('zvTwoTracks', 40)");
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvTwoTracks' });
  await expect.poll(getState).toBe(1);
  // Compares with 39 although the video was loaded at 40, which allows for a start slightly before
  // the wanted time.
  expect((await getTv()).time).toBeGreaterThan(39);
  await chooseSetting('Audio track', 'German');
  await expect.poll(getTv).toMatchObject({ audio: 'de.1' });

  await pressOnTv('power=off');
  await expect.poll(getOverlay).toBe('');
  // When the TV goes away, the page must not start to play unasked. Only `playVideo` starts it,
  // and then from the position reached on the TV, above 40.
  await expect.poll(getState).not.toBe(1);
  await page.evaluate('player.playVideo()');
  await expect.poll(playsHere).toBe(true);
  await expect.poll(getTime).toBeGreaterThan(40);
});

test('a page that chooses its videos itself finds the TV again, also in the middle of a list', async () => {
  const list = "['zvSampleAll', 'zvTwoTracks', 'zvSuggests']";
  // The address names no video: the page loads its list by script, again after each reload. `var`
  // makes the callback a property of `window`, where the API's script can find it, which `const`
  // would not do.
  pages.host.pages.set(
    '/list',
    `<div id="player"></div>
    <script>
      const events = { onReady: () => player.loadPlaylist(${list}) };
      var onZuvioIframeAPIReady = () => { player = new ZV.Player('player', { events }); };
    </script>
    <script src="${pages.service.origin}/player_api"></script>`,
  );
  await page.goto(`${pages.host.origin}/list`);
  await expect.poll(getTime).toBeGreaterThan(0);
  await page.evaluate('player.nextVideo()');
  // The new video would close an open menu.
  await expect.poll(() => page.evaluate('player.getVideoData().video_id')).toBe('zvTwoTracks');
  await expect.poll(getTime).toBeGreaterThan(0);
  await expect.poll(getState).toBe(1);
  await playOn(pages.service.screens.getTv('living-room')!.name);
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvTwoTracks' });
  await pressOnTv('command=seekTo&newTime=20');
  await expect.poll(getTime).toBeGreaterThan(20);

  await page.reload();
  await expect.poll(getOverlay).toContain('Playing on');
  await expect.poll(getTime).toBeGreaterThan(20);
  // After the reload, the script loads the list from its first video again. Index 1 shows that the
  // player has moved on to the video that the TV is playing.
  expect([await page.evaluate('player.getPlaylistIndex()'), await playsHere()]).toEqual([1, false]);
  await page.evaluate('player.pauseVideo()');
  await expect.poll(getTv).toMatchObject({ state: 'Paused', videoId: 'zvTwoTracks' });
  await page.evaluate('player.playVideo()');
  // Jumps close to the end, so that the video ends by itself and the third one of the list has to
  // follow.
  await pressOnTv('command=seekTo&newTime=59');
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvSuggests' });
});

test('what the page loads, stops or lists happens on the TV, and a refused video can be watched here', async () => {
  const list = "{ list: 'PLlocalSamples', listType: 'playlist' }";
  const { name } = pages.service.screens.getTv('living-room')!;
  await playOn(name);
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvSampleAll' });
  await page.evaluate("player.loadVideoById('zvSuggests', 20)");
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvSuggests' });
  await expect.poll(getTime).toBeGreaterThan(20);
  await page.evaluate('player.stopVideo()');
  // Stopping takes the video off the TV altogether, unlike a pause, which leaves its id there. The
  // page then reports state 5, and `playVideo` must still be able to start it again.
  await expect.poll(getTv).toMatchObject({ videoId: '' });
  await expect.poll(getState).toBe(5);
  await page.evaluate('player.playVideo()');
  await expect.poll(getState).toBe(1);
  await page.evaluate('player.stopVideo()');
  await expect.poll(getState).toBe(5);

  await page.evaluate(`player.loadPlaylist(${list})`);
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvMore00001' });
  await expect.poll(getState).toBe(1);
  await page.evaluate('player.nextVideo()');
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvMore00002' });
  await expect.poll(() => page.evaluate('player.getPlaylistIndex()')).toBe(1);
  await expect.poll(getState).toBe(1);

  // TVs stop after the last video of a list.
  await page.evaluate('player.setLoop(true)');
  // The index counts from zero, so 11 is the twelfth video, `zvMore00012`. After its end, the loop
  // must lead back to `zvMore00001`.
  await page.evaluate('player.playVideoAt(11)');
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvMore00012' });
  await pressOnTv('command=seekTo&newTime=59');
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvMore00001' });

  // Loads a playlist that only the page knows. The player must send each next video to the TV.
  await page.evaluate("player.loadPlaylist(['zvSampleAll', 'zvTwoTracks', 'zvSuggests', 'zvChapters'])");
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvSampleAll' });
  await page.evaluate('player.nextVideo()');
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvTwoTracks' });
  await pressOnTv('command=seekTo&newTime=59');
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvSuggests' });
  // The list moves on in three ways: by the page's `nextVideo`, by the end of a video and, here,
  // by a button on the TV.
  await pressOnTv('command=next');
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvChapters' });

  await page.evaluate("player.loadVideoById('zvNotOnTv', 25)");
  await frame.getByText('This video is not available for remote playback.').waitFor();
  await playOn('This computer');
  await page.evaluate('player.playVideo()');
  await expect.poll(playsHere).toBe(true);
  // The TV never played this video, so the page must have kept the start at 25 by itself while the
  // video was refused.
  expect(await getTime()).toBeGreaterThan(24);
});

test('a video with ads has none here while a TV plays, and waits for none when it plays here again', async () => {
  await playOn(pages.service.screens.getTv('living-room')!.name);
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvSampleAll' });
  // The service's record also holds requests from before, so the test compares with their number
  // instead of expecting none.
  const known = pages.service.getRequests('ad').length;
  await page.evaluate("player.loadVideoById('zvAdSchedule')");
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvAdSchedule' });
  await expect.poll(getState).toBe(1);

  // The TV goes on to another video while the page is closed, so the page keeps its own.
  await page.goto('about:blank');
  await pressOnTv('command=next');
  // Lets the script for ads arrive before the TV answers.
  pages.service.misbehave({ kind: 'channel', delayMs: 300 });
  await page.goto(`${pages.host.origin}/test?VIDEOID=zvAdSchedule`);
  // Says "Connected to" and not "Playing on", because the TV is showing another video than the
  // page.
  await expect.poll(getOverlay).toContain('Connected to');
  pages.service.behave();
  // By now the TV has answered. If the page had asked for ads while it was waiting, the number
  // would have grown.
  expect(pages.service.getRequests('ad')).toHaveLength(known);
  await pressOnTv('power=off');
  await expect.poll(getOverlay).toBe('');
  await page.evaluate('player.playVideo()');
  await expect.poll(playsHere).toBe(true);
});

test('until a TV has answered, the video plays here', async () => {
  const { name } = pages.service.screens.getTv('living-room')!;
  pages.service.misbehave({ kind: 'channel', noAnswer: true });
  await playOn(name);
  const time = await getTime();
  // A whole second must pass in the page, which shows that the video really runs on during the
  // attempt to connect.
  await expect.poll(getTime).toBeGreaterThan(time + 1);
  expect([await playsHere(), await getOverlay()]).toEqual([true, '']);

  pages.service.behave();
  // Ends the attempt that got no answer, so that the next choice of the same TV begins a new one.
  await playOn('This computer');
  await playOn(name);
  await expect.poll(getOverlay).toBe(`Playing on ${name}`);
  // If the new TV doesn't answer, the video must play here, even if it was on another TV before.
  pages.service.misbehave({ kind: 'channel', noAnswer: true });
  await playOn(pages.service.screens.getTv('bedroom')!.name);
  await expect.poll(playsHere).toBe(true);
  pages.service.behave();
  await playOn(name);
  await expect.poll(getOverlay).toBe(`Playing on ${name}`);
  await page.goto(`${pages.service.origin}/tv/bedroom`);
  // Switches off the TV in the living room, which was playing, while the player's page is left. On
  // its return, the page must notice this and play the video itself.
  await pressOnTv('power=off');
  await page.goBack();
  await expect.poll(playsHere).toBe(true);
  expect(await getOverlay()).toBe('');
});

test('a TV that answers late goes on where the video is by then, or does not play it if that is no longer wanted', async () => {
  const { name } = pages.service.screens.getTv('living-room')!;
  // Gives the TV a video first. Otherwise its id could be empty from the beginning, and the check
  // for an empty id below would prove nothing.
  await pressOnTv('command=setPlaylist&videoId=zvSuggests');
  await pressOnTv('network=off');
  await playOn(name);
  // Without a network, the TV lists the player but doesn't answer it. Waiting for the entry makes
  // sure that the next step comes after the request and before the answer.
  await expect.poll(getTv).toMatchObject({ remotes: ['Desktop'] });
  await playOn('This computer');
  await pressOnTv('network=on');
  await expect.poll(getTv).toMatchObject({ videoId: '' });
  expect(await playsHere()).toBe(true);

  await pressOnTv('network=off');
  await playOn(name);
  // Moves on while the TV is still silent. It must start at the new position, above 30, and not at
  // the one where it was chosen.
  await page.evaluate('player.seekTo(30, true)');
  await expect.poll(getTime).toBeGreaterThan(30);
  await pressOnTv('network=on');
  await expect.poll(getOverlay).toBe(`Playing on ${name}`);
  await expect.poll(async () => (await getTv()).time).toBeGreaterThan(30);

  await playOn('This computer');
  await pressOnTv('network=off');
  await playOn(name);
  await expect.poll(getTv).toMatchObject({ remotes: ['Desktop'] });
  await page.evaluate('player.stopVideo()');
  await pressOnTv('network=on');
  // The video was stopped before the TV answered, so the connection is made but nothing is played
  // on it.
  await expect.poll(getOverlay).toBe(`Connected to ${name}`);
  await expect.poll(getTv).toMatchObject({ videoId: '' });
});

test('what the page loads or stops while the connection to a TV is interrupted reaches the TV, also after a reload', async () => {
  await playOn(pages.service.screens.getTv('living-room')!.name);
  await expect.poll(getOverlay).toContain('Playing on');
  // Rises with each call, to 50, 51 and 52, so that there is always a new value to send.
  let volume = 50;
  // Makes the channel fail, and then provokes a request and waits for its 503. Without this wait,
  // the following step could still get through to the TV, and the test would not cover an
  // interruption.
  const interrupt = async () => {
    const count = pages.service.getRequests('channel').length;
    pages.service.misbehave({ kind: 'channel', status: 503 });
    await page.evaluate(`player.setVolume(${volume++})`);
    await expect.poll(() => pages.service.getRequests('channel').length).toBeGreaterThan(count);
    await expect.poll(() => pages.service.getRequests('channel').pop()!.status).toBe(503);
  };
  // Ends the fault before it sends the event, so that an attempt caused by it can succeed. Code
  // evaluated on the frame's video runs in the frame, so `window` is the player's window and not
  // the host page's.
  const reconnect = async () => {
    pages.service.behave();
    await frame.locator('video').evaluate(() => window.dispatchEvent(new Event('online')));
  };
  await interrupt();
  await page.evaluate("player.loadVideoById('zvTwoTracks', 20)");
  await reconnect();
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvTwoTracks' });
  await expect.poll(getState).toBe(1);
  await interrupt();
  await page.evaluate('player.stopVideo()');
  await expect.poll(getState).toBe(5);
  await reconnect();
  await expect.poll(getTv).toMatchObject({ videoId: '' });

  await page.evaluate("player.loadVideoById('zvSampleAll', 20)");
  await expect.poll(getState).toBe(1);
  await interrupt();
  // This time a reload takes the place of `reconnect`. The fault must be over before it, because
  // the new page connects at once.
  pages.service.behave();
  await page.reload();
  await expect.poll(getOverlay).toContain('Playing on');
  expect([(await getTv()).time > 20, await playsHere()]).toEqual([true, false]);

  // Another phone chooses a video. The reloaded page must leave it on the TV, and still offer its controls. That also
  // holds if the page has shown another video since it was opened, as with a playlist.
  await page.evaluate("player.loadVideoById('zvChapters')");
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvChapters' });
  await pressOnTv('command=setPlaylist&videoId=zvSuggests&currentTime=20');
  await expect.poll(getOverlay).toContain('Connected to');
  await page.reload();
  await expect.poll(getOverlay).toContain('Connected to');
  await frame.getByTitle('Settings').waitFor();
  // Reads the state only once: the page has already connected again, and the TV must still have
  // the phone's video.
  expect(await getTv()).toMatchObject({ state: 'Playing', videoId: 'zvSuggests' });
});

test('a TV goes on where another camera is, and offers no choice of cameras', async () => {
  await page.evaluate("player.loadVideoById('zvCameras')");
  const button = frame.getByTitle('Switch camera');
  await button.dispatchEvent('click');
  await frame.getByRole('menuitemradio', { name: 'From the left' }).click();
  await button.dispatchEvent('click');
  await page.evaluate('player.seekTo(30, true)');
  await expect.poll(getTime).toBeGreaterThan(30);
  // Compares only the first digit, because the time runs on: `t=3` fits every second from 30 to
  // 39.
  expect(await page.evaluate('player.getVideoUrl()')).toContain('t=3');
  await playOn(pages.service.screens.getTv('living-room')!.name);
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvCameras' });
  expect((await getTv()).time).toBeGreaterThan(30);
  await button.waitFor({ state: 'hidden' });
});

test('players in one tab have a TV each, and find it again after a reload', async () => {
  // The order matters: the first TV belongs to the first frame and the second to the other, as the
  // loop below counts them by index.
  const videos = { 'living-room': 'zvSampleAll', bedroom: 'zvTwoTracks' };
  const { origin } = pages.service;
  const frames = Object.values(videos).map((id) => `<iframe src="${origin}/embed/${id}?autoplay=1"></iframe>`);
  pages.host.pages.set('/players', `<style>iframe { width: 600px; height: 170px }</style>${frames.join('')}`);
  await page.goto(`${pages.host.origin}/players`);
  const expectBoth = async () => {
    for (const [key, videoId] of Object.entries(videos)) {
      // An array must match in full, so `remotes` may hold one player and no more. A second entry
      // would mean that both players use the same TV.
      await expect.poll(() => getTv(key)).toMatchObject({ state: 'Playing', videoId, remotes: ['Desktop'] });
    }
  };
  for (const [i, key] of Object.keys(videos).entries()) {
    // Points the shared `frame` at one of the two players, so that `playOn` and `getOverlay` work
    // on that one.
    frame = page.frameLocator('iframe').nth(i);
    await playOn(pages.service.screens.getTv(key)!.name);
    await expect.poll(getOverlay).toContain('Playing on');
  }
  await expectBoth();
  await page.reload();
  for (const i of [0, 1]) await page.frameLocator('iframe').nth(i).getByText('Playing on').waitFor();
  await expectBoth();

  // After the next reload, the first player must not take over the second one's TV.
  frame = page.frameLocator('iframe').first();
  await playOn('This computer');
  await expect.poll(getTv).toMatchObject({ remotes: [] });
  await page.reload();
  await expect.poll(playsHere).toBe(true);
  await page.frameLocator('iframe').nth(1).getByText('Playing on').waitFor();
  expect([await getOverlay(), await getTv('bedroom')]).toMatchObject(['', { videoId: 'zvTwoTracks' }]);
});

test('while a TV counts down to its next video, that can be cancelled here', async () => {
  // Keeps the event's data on the player object, where the test can read it later. The listener
  // must be there before the countdown starts.
  await page.evaluate(
    `player.addEventListener('onAutonavCoundownStarted', ({ data }) => { player.countdown = data; })`,
  );
  await page.evaluate('player.seekTo(59.5, true)');
  await expect.poll(getState).toBe(0);
  // The video has ended in the page. The TV must play it from the start.
  await playOn(pages.service.screens.getTv('living-room')!.name);
  await expect.poll(getTv).toMatchObject({ state: 'Playing', videoId: 'zvSampleAll' });
  await frame.locator('.html5-endscreen').waitFor({ state: 'hidden', timeout: 5000 });
  await pressOnTv('command=seekTo&newTime=57');
  const upNext = frame.locator('.zvp-upnext');
  await upNext.getByText('Twelve ways to fold a paper boat').waitFor();
  expect(await page.evaluate('player.countdown')).toBe(10_000);
  await upNext.getByText('Cancel').click();
  await upNext.waitFor({ state: 'hidden' });
  // After the end of the countdown or a skipped cancel, another video could be on the TV. The same
  // id with the state "Ended" shows that the TV has stayed where it was.
  expect(await getTv()).toMatchObject({ state: 'Ended', videoId: 'zvSampleAll' });
});
