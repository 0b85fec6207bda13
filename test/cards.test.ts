/*
 * Checks the cards of a video: the drawer with its button and teaser, the promotion, and the
 * creators' cards near the end. They are worked by mouse, touch and keys. `openPlayer` starts a
 * fresh page in the shared `page` variable and begins two records: the service's own log, and
 * `requested`, which also shows requests to other servers. Further tests check that cards wait for
 * the video, that their failure doesn't disturb it, and that nothing of them stays behind when the
 * next video loads.
 */
import type { BrowserContextOptions, Page } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;
let page: Page;
/** The addresses that the current player has requested, from any server. */
let requested: string[];

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());
afterEach(async () => {
  pages.service.behave();
  await page.close();
});

/**
 * Both records are emptied, and the listener is added, before the page loads, so that they hold
 * all its requests and none of an earlier page.
 */
async function openPlayer(id: string, options: BrowserContextOptions = {}): Promise<void> {
  pages.service.requests.length = 0;
  page = await pages.browser.newPage({ viewport: { width: 640, height: 360 }, ...options });
  requested = [];
  page.on('request', (request) => requested.push(request.url()));
  await page.goto(`${pages.service.origin}/embed/${id}?autoplay=1`);
}

/**
 * A missing video counts as time 0, so the wait goes on until there is one.
 */
const waitForTime = (seconds: number) =>
  page.waitForFunction((time) => (document.querySelector('video')?.currentTime ?? 0) > time, seconds);
const waitForCards = () => page.locator('.zvp-iv-drawer-enabled').waitFor();
const drawer = () => page.locator('.iv-drawer');
/**
 * Only requests that carry a vote count, not those for the cards themselves. The bodies show what
 * was chosen.
 */
const getVotes = () =>
  pages.service
    .getRequests('annotations')
    .filter(({ url }) => url.searchParams.has('action_poll_vote'))
    .map(({ body }) => body);

test('by keyboard alone: the drawer opens, takes a vote and gives the focus back, while the video plays on', async () => {
  await openPlayer('zvCards');
  // Waits for the button: on a busy machine, the controls appear after the cards.
  const button = page.locator('.zvp-cards-button');
  await button.waitFor();
  // The number of stops before the button may change, so this looks for it, but gives up after
  // ten. If it isn't reached, Enter goes elsewhere and the wait for the drawer fails.
  for (let stop = 0; stop < 10 && !(await page.locator('.zvp-cards-button:focus').count()); stop++) {
    await page.keyboard.press('Tab');
  }
  await page.keyboard.press('Enter');
  await page.locator('.iv-drawer-close-button:focus').waitFor();
  const firstChoice = page.locator('.iv-card-poll-choice-input').first();
  for (let stop = 0; stop < 10 && !(await firstChoice.evaluate((e) => e === document.activeElement)); stop++) {
    await page.keyboard.press('Tab');
  }
  await page.keyboard.press('Space');
  await drawer().getByText('50%').waitFor();
  // The second press on the same choice takes the vote back, so its mark has to disappear.
  await page.keyboard.press('Space');
  await page.locator('.iv-card-poll-voted').waitFor({ state: 'detached' });
  const vote = 'poll_id=card%3A3&index=0&session_token=localVoteToken';
  // Giving and taking back send the same body, so two equal entries are right.
  await expect.poll(getVotes).toEqual([vote, vote]);
  await page.keyboard.press('Escape');
  await drawer().waitFor({ state: 'hidden' });
  // The focus has to go back to the button that opened the drawer, or a viewer without a mouse
  // would lose the place.
  await expect.poll(() => button.evaluate((element) => element === document.activeElement)).toBe(true);
  expect(await page.evaluate(`document.querySelector('video').paused`)).toBe(false);
});

test('by touch: the teaser opens the drawer, a card its page, and a tap on the picture closes', async () => {
  await openPlayer('zvCards', { viewport: { width: 360, height: 203 }, hasTouch: true, isMobile: true });
  await page.locator('.zvp-cards-teaser-shown .zvp-cards-teaser').tap();
  const [opened] = await Promise.all([
    page.waitForEvent('popup'),
    drawer().getByText('All samples, from the first clock').tap(),
  ]);
  expect(opened.url()).toContain('/watch?v=zvMore00002');
  await opened.close();
  expect(await page.evaluate(`document.querySelector('video').paused`)).toBe(true);
  await page.touchscreen.tap(40, 100);
  await drawer().waitFor({ state: 'hidden' });
});

test('a folded promotion unfolds at the first tap, and leads away at the next, wherever that is', async () => {
  await openPlayer('zvPromocta', { hasTouch: true, isMobile: true });
  const promotion = page.locator('.iv-promo');
  const closeButton = promotion.locator('.iv-promo-close');
  // Folds the promotion, first by touch, then by mouse. The close button then moves away from the mouse.
  for (const close of [() => closeButton.tap(), () => closeButton.click()]) {
    await close();
    await page.locator('.iv-promo-folded').waitFor();
    await promotion.locator('.iv-promo-img').tap();
    await promotion.getByText('Join the course').waitFor();
  }
  // The two taps that unfolded the promotion must not have opened a page.
  expect(page.context().pages()).toHaveLength(1);
  const box = (await promotion.boundingBox())!;
  const progressBar = (await page.locator('.zvp-progress-bar-padding').boundingBox())!;
  // The promotion may touch the progress bar, but not cover it.
  expect(box.y + box.height).toBeLessThanOrEqual(progressBar.y);
  const margin = promotion.locator('.iv-promo-button-container');
  // Taps 2 pixels from the corner, beside the button, because the whole unfolded promotion has to
  // act as the link.
  const [opened] = await Promise.all([page.waitForEvent('popup'), margin.tap({ position: { x: 2, y: 2 } })]);
  expect(opened.url()).toContain('/watch');
});

test('on a page for creators its own annotations show at once', async () => {
  page = await pages.browser.newPage();
  await page.goto(`${pages.service.origin}/watch?v=zvCardsEditor&autoplay=1`);
  // Waits only until the element exists, as it may be empty and so count as hidden before it gets
  // annotations.
  await page.locator('.zvp-iv-player-content').waitFor({ state: 'attached' });
  // The page itself fetches the document and hands its text to the player, so the player gets it
  // without a request of its own.
  await page.evaluate(`fetch('/annotations_invideo').then((answer) => answer.text()).then((text) =>
    document.querySelector('.html5-video-player').setOption('annotations_module', 'loadCustomAnnotationsXml', text))`);
  await page.locator('.branding-img').waitFor();
});

test('nothing is asked for before the first frame', async () => {
  const delayMs = 1000;
  pages.service.misbehave({ kind: 'media', delayMs });
  await openPlayer('zvCards');
  await waitForCards();
  const isForCards = ({ url }: { url: URL }) => /annotations|zvMore/.test(url.pathname);
  const times = pages.service.requests.filter(isForCards).map(({ receivedAt }) => receivedAt);
  // Without requests, `Math.min` would return Infinity and the check below would pass without
  // proving anything.
  expect(times.length).toBeGreaterThan(2);
  const [firstMedia] = pages.service.getRequests('media');
  // The first media answer is held back for a second, so no frame can exist earlier. If it was
  // asked for at 5000, a request for cards at 5999 is too early.
  expect(Math.min(...times)).toBeGreaterThanOrEqual(firstMedia!.receivedAt + delayMs);
});

test.each([
  ['another host’s document isn’t asked for', 'zvForeignCards', {}],
  ['another host’s end screen isn’t asked for', 'zvForeignEnd', {}],
  ['the service refuses', 'zvCards', { status: 503 }],
  ['the answer breaks off', 'zvCards', { cutAfterBytes: 900 }],
  ['the end screen breaks off', 'zvEndCardsUrl', { cutAfterBytes: 900 }],
])('%s: the video plays as if there were no cards', async (_what, id, fault) => {
  // The first two rows add no fault. There, the address on another host is what must keep the
  // cards away.
  pages.service.misbehave({ kind: 'annotations', ...fault });
  await openPlayer(id);
  await waitForTime(1.5);
  expect(await page.locator('.iv-card, .iv-promo, .zvp-ce-element').count()).toBe(0);
  // The service's log can't show a request to another host, so this uses the page's own record.
  expect(requested.filter((url) => url.includes('elsewhere.example'))).toEqual([]);
});

test('each video takes its cards with it', async () => {
  await openPlayer('zvCards');
  // Counts what a video could leave behind: parts of the player, style elements and registered
  // listeners.
  const countParts = () =>
    page.evaluate<number>(
      `document.querySelectorAll('.html5-video-player > *, style').length + Object.keys(zvEventsEventsListeners).length`,
    );
  const counts: number[] = [];
  for (let video = 0; video < 6; video++) {
    await waitForCards();
    await waitForTime(0.2);
    // Counted at the same point of each round, with the cards loaded and the video running, so
    // that the numbers can be compared.
    counts.push(await countParts());
    await page.evaluate(`document.querySelector('.html5-video-player').loadVideoById('zvSampleAll')`);
    await page.locator('.zvp-iv-drawer-enabled').waitFor({ state: 'detached' });
    expect(await page.locator('[class*="iv-"]').count()).toBe(0);
    await page.evaluate(`document.querySelector('.html5-video-player').loadVideoById('zvCards')`);
  }
  // Compares with the second round, because the first may create things that are made once and
  // then kept.
  expect(counts[5]).toBe(counts[1]);
});

test('creators’ cards come and go in time, keep their place on the picture, and open by mouse, finger and keys', async () => {
  await openPlayer('zvEndCardsUrl', { hasTouch: true });
  const seekTo = (seconds: number) =>
    page.evaluate(`document.querySelector('.html5-video-player').seekTo(${seconds}, true)`);
  const shown = page.locator('.zvp-ce-element-show');
  const [channel, website] = ['.zvp-ce-channel', '.zvp-ce-website'].map((name) => page.locator(name));
  // Starts waiting for the new page before the action that opens it. Following a card also has to
  // pause the video, so later steps find it paused.
  const expectPage = async (open: () => Promise<void>, path: string) => {
    const [opened] = await Promise.all([page.waitForEvent('popup'), open()]);
    expect(opened.url()).toContain(path);
    await opened.close();
    expect(await page.evaluate(`document.querySelector('video').paused`)).toBe(true);
  };
  await waitForTime(0.2);
  expect(await shown.count()).toBe(0);
  await seekTo(9.8);
  await expect.poll(() => shown.count()).toBe(3);
  await website.waitFor();

  // The channel's card begins at 10% of the picture's width and 55% of its height, and is 15.5% wide. The picture is
  // 4:3.
  const getPlace = () =>
    channel.evaluate(({ style }) => [style.left, style.top, style.width, style.height].map(parseFloat));
  // At 640 x 360 the picture is 480 wide, with 80 free on each side: 80 + 48 = 128 from the left,
  // 0.55 x 360 = 198 from the top, and 0.155 x 480 = 74.4, which is given as 74.
  await expect.poll(getPlace).toEqual([128, 198, 74, 74]);
  await page.setViewportSize({ width: 400, height: 600 });
  // At 400 x 600 the picture is 300 high, with 150 free above it: 40 from the left, 150 + 165 =
  // 315 from the top, and 0.155 x 400 = 62.
  await expect.poll(getPlace).toEqual([40, 315, 62, 62]);
  await page.setViewportSize({ width: 640, height: 360 });
  await page.locator('.html5-video-player').focus();
  await page.keyboard.press('f');
  await page.locator('.zvp-big-mode').waitFor();
  await expect.poll(getPlace).toEqual([128, 198, 74, 74]);

  await expectPage(() => page.locator('.zvp-ce-video').click(), '/watch?v=zvMore00003&t=5');
  // By touch the first tap only opens the card. The name in it leads to the channel after that.
  await channel.tap();
  await channel.getByText('Harbour Crafts').waitFor();
  await page.touchscreen.tap(320, 180);
  await page.locator('.zvp-ce-element-hover').waitFor({ state: 'detached' });
  await channel.tap();
  await expectPage(() => channel.getByText('Harbour Crafts').tap(), '/channel/UClocalChannel');

  await channel.focus();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await page.locator('.zvp-ce-channel.zvp-ce-element-hover .zvp-sb-unsubscribe:focus').waitFor();
  // Opening by Enter puts the focus on the button in the card, so the link is one step back.
  await page.keyboard.press('Shift+Tab');
  await expectPage(() => page.keyboard.press('Enter'), '/channel/UClocalChannel');

  await website.focus();
  // The card that has the focus disappears with this seek. The focus must then go to the player,
  // or its keys would stop working.
  await seekTo(58);
  await website.waitFor({ state: 'hidden' });
  await page.locator('.html5-video-player:focus').waitFor();
  // The last opened page has left the video paused, so it has to be started again to reach its
  // end.
  await page.evaluate(`document.querySelector('.html5-video-player').playVideo()`);
  await page.locator('.ended-mode').waitFor();
  expect(await shown.count()).toBe(0);
  // Going back from the end has to bring the cards again, this time four, as one more is due by
  // second 20 than at 9.8.
  await seekTo(20);
  await expect.poll(() => shown.count()).toBe(4);
});
