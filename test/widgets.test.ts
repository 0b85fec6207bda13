/*
 * Tests the page's widgets (menus, cards, dialogs, tips and subscribe buttons) in a real browser,
 * by mouse, keyboard and touch. Each test opens a fresh widget page, acts on it and reads
 * visibility, focus or text. Many checks read the state at once instead of waiting, so they also
 * demand that the change is done when the action returns. The last test blocks the page's own
 * script and loads the player's scripts in its place.
 */
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { playerFolder } from '../tools/build.mjs';
import { type LocalPages, openLocalPages } from './local-pages';
import { letPageRun } from './page-time';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});

afterAll(() => pages.close());

/**
 * `options` are spread last, so a test can add settings such as `hasTouch` or replace the window
 * size.
 */
async function openWidgetPage(query = '', options = {}): Promise<Page> {
  const page = await pages.browser.newPage({ viewport: { width: 480, height: 600 }, ...options });
  await page.goto(`${pages.service.origin}/widgets${query}`);
  return page;
}

/**
 * An expression for `page.evaluate` that gives the first word of the focused element's text: for
 * `A tip` it would be `A`.
 */
const describeFocus = 'document.activeElement.textContent.trim().split(" ")[0]';

test.each(['', '?dir=rtl'])('menus open by mouse, one at a time and inside the window %s', async (query) => {
  const page = await openWidgetPage(query);
  const menu = page.getByText('A menu that is wider');
  await page.click('#edge');
  const box = (await menu.boundingBox())!;
  // The window is 480 wide, so the menu must start at 0 or later and end at 480 or earlier, in
  // both writing directions.
  expect(box.x).toBeGreaterThanOrEqual(0);
  expect(box.x + box.width).toBeLessThanOrEqual(480);

  await page.click('#file button');
  // `isVisible` does not wait, so the first menu must already be closed when the click returns.
  expect(await menu.isVisible()).toBe(false);
  await page.click('#recent button');
  expect(await page.getByText('Two', { exact: true }).isVisible()).toBe(true);
  // One click must close this menu and open the other one.
  await page.click('#view button');
  // `innerText` throws if several elements match, so this also proves that only one menu is open.
  expect(await page.locator('.zv-uix-menu-content:visible').innerText()).toMatch(/Large.*\s+Small/);
  await page.getByText('Small').click();
  expect(await page.locator('.zv-ui-menu-item-checked').locator('..').innerText()).toContain('Small');
  // A point near the bottom of the 600 pixel window, away from the menus. The click must close
  // them and remove the mask as well.
  await page.mouse.click(240, 590);
  expect(await page.locator('.zv-uix-menu-content:visible, .zv-uix-menu-mask').count()).toBe(0);
  await page.close();
});

test('the keyboard alone chooses from menus, and dialogs and cards give it back', async () => {
  const page = await openWidgetPage();
  // Presses the keys in turn and returns the first word of what then has the focus.
  const press = async (...keys: string[]) => {
    for (const key of keys) {
      await page.keyboard.press(key);
      // When a card or menu opens, it gets the focus a little later.
      await letPageRun(page, 30);
    }
    return page.evaluate(describeFocus);
  };
  // Enter and Space must both choose. The second round starts with the first round's choice still
  // on the button.
  for (const [keys, chosen] of [
    [['ArrowUp', 'Enter'], 'Français'],
    [['ArrowDown', 'Space'], 'Deutsch'],
  ] as const) {
    await page.focus('#language');
    await press('ArrowDown', 'ArrowDown', ...keys);
    expect(await page.locator('#language').innerText()).toBe(chosen);
    expect(await page.locator('.zv-uix-button-menu:visible').count()).toBe(0);
  }

  await page.focus('#file button');
  // Enter opens a menu, and Escape closes one level at a time: from `Two` in the inner menu to
  // `Recent`, then to the `File` button.
  expect(await press('Enter', 'ArrowDown', 'ArrowDown')).toBe('Recent');
  expect(await press('Enter', 'ArrowUp')).toBe('Two');
  expect(await press('Escape')).toBe('Recent');
  expect(await press('Escape')).toBe('File');
  expect(await page.locator('.zv-uix-menu-content:visible').count()).toBe(0);

  await page.focus('#click button');
  expect(await press('Enter')).toBe('A');
  // One word is weak evidence, so this checks that the focused element is the card's link itself.
  expect(await page.locator('.zv-uix-clickcard-card a').evaluate((link) => link === document.activeElement)).toBe(true);
  await press('Escape');
  expect(await page.locator('.zv-uix-clickcard-card').isVisible()).toBe(false);

  await page.focus('#open');
  await press('Enter');
  // Four tabs forward and one back must all stay within the dialog.
  for (let i = 0; i < 5; i++) {
    await press(i < 4 ? 'Tab' : 'Shift+Tab');
    expect(await page.evaluate('document.activeElement.closest(".zv-dialog") !== null')).toBe(true);
  }
  await press('Escape');
  expect(await page.evaluate('document.activeElement.id')).toBe('open');
  // Closing the dialog must also take away any class it put on the body.
  expect(await page.evaluate('document.body.className')).toBe('');
  await page.close();
});

test('what opens under the pointer stays while the pointer is on it', async () => {
  const page = await openWidgetPage();
  const item = page.getByText('More', { exact: true });
  await page.hover('#more button');
  // The pointer leaves the button for the item, which must not close the menu. The pause after it
  // gives a delayed closing time to show.
  await item.hover();
  await letPageRun(page, 50);
  expect(await item.isVisible()).toBe(true);

  const card = page.getByText('It stays');
  await page.hover('#hover button');
  await card.hover();
  await letPageRun(page, 300);
  expect(await card.isVisible()).toBe(true);
  await page.mouse.move(5, 5);
  await item.waitFor({ state: 'hidden' });
  await card.waitFor({ state: 'hidden' });
  await page.close();
});

test('a tip comes with a touch and leaves with it', async () => {
  const page = await openWidgetPage('', { hasTouch: true });
  const { x, y } = (await page.locator('#tip').boundingBox())!;
  // A Playwright tap presses and lifts in one go. Raw protocol events, which need Chromium, keep
  // the finger down while the tip is checked.
  const session = await page.context().newCDPSession(page);
  await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: x + 20, y: y + 20 }] });
  await page.getByText('A tip', { exact: true }).waitFor();
  await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  // After a tap, browsers also fire mouse events. These must not show the tip again.
  await page.tap('#tip');
  await letPageRun(page, 300);
  expect(await page.locator('.zv-uix-tooltip-tip').count()).toBe(0);
  // The tip's text must be in the `title` attribute again once the tip is gone.
  expect(await page.getAttribute('#tip', 'title')).toBe('A tip');
  await page.close();
});

test('all subscribe buttons of a channel change together', async () => {
  const page = await openWidgetPage('?signedout');
  // Listening starts before the click, since the popup may open at once.
  const popup = page.waitForEvent('popup');
  const button = page.locator('.zv-uix-subscription-button').first();
  const subscribed = page.locator('.zv-uix-button-subscribed-default[data-subscription-id]:enabled');
  await button.click();
  await popup;
  // One button was clicked, yet both must change, and both must be enabled again.
  await expect.poll(() => subscribed.count()).toBe(2);

  await button.click();
  await page.getByText('Cancel').click();
  // Cancelling must leave both buttons subscribed.
  expect(await subscribed.count()).toBe(2);
  await button.click();
  await page.getByText('Unsubscribe', { exact: true }).click();
  await expect.poll(() => subscribed.count()).toBe(0);
  await page.close();
});

test('the annotations script brings the subscribe button, the dialog, and what the page registers', async () => {
  const context = await pages.browser.newContext();
  // Set on the context before the page exists, so the page never gets its usual script.
  await context.route('**/widget-script.js', (route) => route.abort());
  const page = await context.newPage();
  await page.goto(`${pages.service.origin}/widgets`);
  // Each script is awaited before the next is added, so `base` has run when the module loads.
  for (const name of ['base', 'annotations_module']) {
    await page.addScriptTag({ url: `/zvs/jsbin/${playerFolder}/${name}.js` });
  }
  await page.evaluate(`
    zvPubsub2Pubsub2Instance.subscribe('subscription-subscribe', (topic, data) => { window.asked = data.args; });
    window.dialog = new zv.ui.Dialog(document.querySelector('.zv-dialog'));
  `);
  await page.locator('.zv-uix-subscription-button').first().click();
  // If nothing had been published, `asked` would not exist and the evaluation would throw.
  expect(await page.evaluate('asked')).toMatchObject(['UClocal', null, undefined, undefined, null]);
  // Matches the menu both inside its button and directly under the body, so the locator holds if
  // opening moves it.
  const menu = page.locator('#language .zv-uix-button-menu, body > .zv-uix-button-menu').first();
  await page.click('#language');
  expect(await menu.isVisible()).toBe(false);
  // Until the page registers the button widget, a click on the button opens nothing; the same
  // click is tried before and after.
  await page.evaluate('zv.uix.ButtonWidget.getInstance().register()');
  await page.click('#language');
  expect(await menu.isVisible()).toBe(true);
  // Showing a dialog must close the open menu.
  await page.evaluate('dialog.show()');
  expect(await menu.isVisible()).toBe(false);
  await page.keyboard.press('Escape');
  await expect.poll(() => page.locator('.zv-dialog:visible').count()).toBe(0);
  await context.close();
});
