/*
 * Checks the notes that lie over a video: when they show, how they react to mouse, touch and keys,
 * where they stand, and how they are switched off. `openPlayer` stores its page in the shared
 * variable `page`, which the helpers read and which is closed after each test. Tests move through
 * the video with `seekTo` and then poll, because the notes follow the new time with a delay. The
 * counts depend on the sample notes: nine are visible at second 10.
 */
import type { BrowserContextOptions, Locator, Page } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type LocalPages, openLocalPages } from './local-pages';
import { letPageRun } from './page-time';

let pages: LocalPages;
let page: Page;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());
afterEach(() => page.close());

async function openPlayer(id: string, options: BrowserContextOptions = {}): Promise<void> {
  // `options` comes last, so a test can replace the viewport, too.
  page = await pages.browser.newPage({ viewport: { width: 640, height: 360 }, ...options });
  await page.goto(`${pages.service.origin}/embed/${id}?autoplay=1`);
  await page.waitForFunction(() => (document.querySelector('video')?.currentTime ?? 0) > 0.2);
}

const seekTo = (seconds: number) =>
  page.evaluate(`document.querySelector('.html5-video-player').seekTo(${seconds}, true)`);
const getTime = () => page.evaluate<number>(`document.querySelector('video').currentTime`);
const isPaused = () => page.evaluate<boolean>(`document.querySelector('video').paused`);
/**
 * A locator searches anew at each use, so one expression serves for polling. `:visible` leaves out
 * notes that are in the document but hidden.
 */
const shown = () => page.locator('.annotation:visible');
const note = (id: string) => page.locator(`.annotation[data-annotation_id="${id}"]`);

test('notes come and go in time, a closed one stays away, and links act once', async () => {
  await openPlayer('zvNotes', { hasTouch: true });
  // The marker comes with the notes. Without this wait, the count of zero at second 1 would also
  // be right if no notes had been loaded yet.
  await page.locator('.zvp-chapter-marker').waitFor({ state: 'attached' });
  // Pauses the video before its notes appear, at second 2. So a busy machine can't look too late.
  await page.evaluate(`document.querySelector('.html5-video-player').pauseVideo()`);
  await seekTo(1);
  await expect.poll(() => shown().count()).toBe(0);
  await seekTo(10);
  await expect.poll(() => shown().count()).toBe(9);
  await page.evaluate(`document.querySelector('.html5-video-player').playVideo()`);
  // The markup must appear as plain characters. If the player interpreted it, this text wouldn't
  // be found.
  await page.getByText('A note with <b>markup</b> & a text').waitFor();

  // Moves the mouse onto the note. Even with touches, Chromium has a mouse, and the note's icons would hide if it were
  // elsewhere.
  await note('anchored').hover();
  await note('anchored').tap();
  await note('anchored').locator('.annotation-close-button').tap();
  // Leaves the time of all notes and comes back. Eight instead of nine shows that the closed note
  // stays away when its time begins again. The video must also have kept playing, so the taps on
  // the note didn't reach it as a click.
  await seekTo(50);
  await expect.poll(() => shown().count()).toBe(0);
  await seekTo(12);
  await expect.poll(() => shown().count()).toBe(8);
  expect(await isPaused()).toBe(false);

  // This note shows only while the mouse is at a certain place: it appears with the mouse in the
  // middle of the player and hides when the mouse goes to the left edge.
  await page.mouse.move(320, 180);
  await note('told').waitFor();
  await page.mouse.move(20, 180);
  await note('told').waitFor({ state: 'hidden' });

  await note('speech').click();
  await expect.poll(getTime).toBeGreaterThan(29);
  const opened: string[] = [];
  // Listens before the tap, so that no window is missed.
  page.context().on('page', (popup) => opened.push(popup.url()));
  await note('popup').tap();
  await expect.poll(() => opened.length).toBe(1);
  await expect.poll(isPaused).toBe(true);
  // A tap causes touch events and then mouse events, and a link that acts on both would open two
  // windows. The pause gives a second one time to appear.
  await letPageRun(page, 300);
  expect(opened).toHaveLength(1);
});

test('by keyboard alone, a note’s link opens and a note closes', async () => {
  await openPlayer('zvNotes');
  await seekTo(10);
  await expect.poll(() => shown().count()).toBe(9);
  const tabTo = async (target: Locator) => {
    const isFocused = () => target.evaluate((element) => element === document.activeElement);
    // Looks before each press, so a target that already has the focus is not passed over. The
    // limit of 20 presses ends the search when the target can't be reached, and the check below
    // then fails.
    for (let stop = 0; stop < 20 && !(await isFocused()); stop++) await page.keyboard.press('Tab');
    expect(await isFocused()).toBe(true);
  };
  await tabTo(note('speech').getByRole('link', { name: 'The second hand jumps here' }));
  await page.keyboard.press('Enter');
  await expect.poll(getTime).toBeGreaterThan(29);
  await tabTo(note('anchored').getByRole('button', { name: 'Close' }));
  await page.keyboard.press('Enter');
  await expect.poll(() => shown().count()).toBe(8);
  // The closed note had the focus. The player has it now, so the keys still work.
  await page.keyboard.press('k');
  await expect.poll(isPaused).toBe(true);
});

test('texts stay in their boxes and the icons of a covered note above the bar, at every size', async () => {
  await openPlayer('zvNotesNarrow');
  await seekTo(10);
  await expect.poll(() => shown().count()).toBe(9);
  // The size of 640 by 360 comes last, because the mouse positions after the loop are meant for
  // it.
  for (const [width, height] of [
    [320, 180],
    [1280, 720],
    [640, 360],
  ]) {
    await page.setViewportSize({ width, height });
    // Returns the note's position. The note is at 62% of the picture's width and 14% of its height. The picture is 4:3.
    const getPlace = async () => {
      const { x, y } = (await note('speech').boundingBox())!;
      return [Math.round(x), Math.round(y)];
    };
    const pictureWidth = (height * 4) / 3;
    // The picture is narrower than the player, so half of the free width comes first. At 1280 by
    // 720, the picture is 960 wide and begins at 160. The note is then at 160 + 595.2, rounded to
    // 755, and 101 from the top.
    const left = (width - pictureWidth) / 2 + 0.62 * pictureWidth;
    await expect.poll(getPlace).toEqual([Math.round(left), Math.round(0.14 * height)]);
    // A text overflows if its content is larger than its box. Texts of 5 pixels or less are left
    // out. The result holds the texts themselves, so a failure shows which ones are too long.
    const overflowing = await page.$$eval('.inner-text', (texts) =>
      texts
        .filter((text) => Number.parseFloat(getComputedStyle(text).fontSize) > 5)
        .filter((text) => text.scrollHeight > text.clientHeight || text.scrollWidth > text.clientWidth)
        .map((text) => text.textContent),
    );
    expect(overflowing).toEqual([]);
  }
  // Moves the mouse to bring the bars back, and waits until they are no longer hidden. Only then
  // does the click below prove anything: Playwright clicks only if no other element covers the
  // icon.
  await page.mouse.move(20, 200);
  await page.locator('.zvp-autohide').waitFor({ state: 'detached' });
  const { x, y, width, height } = (await note('low').boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await note('low').locator('.annotation-link-icon').click();
  // The note links to the video `zvNotes`, not to the current one.
  await page.waitForURL('**/watch?v=zvNotes&t=5s');
});

test('the settings’ switch takes all notes away and brings them back', async () => {
  await openPlayer('zvNotes');
  await seekTo(10);
  await expect.poll(() => shown().count()).toBe(9);
  const flip = async () => {
    // Clicks by an event, not by the mouse: on a busy machine, the bars could hide before the mouse has clicked.
    await page.locator('.zvp-settings-button').dispatchEvent('click');
    await page.getByRole('menuitemcheckbox', { name: 'Annotations' }).click();
  };
  await flip();
  // Counts hidden elements, too, so the notes and chapter markers must be gone from the document,
  // not just invisible.
  await expect.poll(() => page.locator('.annotation, .zvp-chapter-marker').count()).toBe(0);
  // Closes the menu, so that `flip` finds it closed and its first click opens it again.
  await page.keyboard.press('Escape');
  await flip();
  await expect.poll(() => shown().count()).toBe(9);
});

test('the video plays on when the document is no XML', async () => {
  await openPlayer('zvNotesBroken');
  // Lets the video run for a while, so that a failure to read the notes would have time to stop
  // it.
  await page.waitForFunction(`document.querySelector('video').currentTime > 1.5`);
  expect(await shown().count()).toBe(0);
});
