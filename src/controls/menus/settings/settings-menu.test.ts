/*
 * Runs the real settings menu against a fake application. The tests click rows by their text, then
 * compare the calls that reach the player or the captions module, and the texts that the current
 * panel shows. Time is faked, so delays pass only when a test advances the clock. Each test gets a
 * new application, menu and button through the shared variables.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../../base/page/message-table';
import { pageWindow } from '../../../base/page/page-globals';
import { PlayerTypes } from '../../../base/values/player-numbers';
import { FakeApplication } from '../../../player/app/fake-application';
import type { CaptionsModule } from '../../../player/modules/module-types';
import { PlayerState, PlayerStateChange, StateFlag } from '../../../player/state/player-state';
import { defaultMessages } from '../../../player/view/messages';
import { MenuItem, makeMenuItemTemplate } from '../../../ui/menu-item';
import { makeFakeHost } from '../../fake-host';
import { SettingsMenu } from './settings-menu';

let application: FakeApplication;
let api: ReturnType<typeof makeFakeHost>['api'];
let menu: SettingsMenu;
let button: HTMLButtonElement;

beforeEach(() => {
  vi.useFakeTimers();
  setMessages(defaultMessages);
  application = new FakeApplication();
  ({ api } = makeFakeHost(application));
  // Must be in place before the menu first opens, because the quality row reads this list when it
  // is created.
  vi.spyOn(api, 'getAvailableQualityLevels').mockReturnValue(['hd1080', 'large', 'auto']);
  menu = new SettingsMenu(api);
  button = document.createElement('button');
  // The elements must be in the document for the button to take the focus. This also removes those
  // of the previous test.
  document.body.replaceChildren(button, menu.element);
});

afterEach(() => {
  menu.dispose();
  application.dispose();
  // A preset that is left on the window would decide the quality in later tests too.
  delete pageWindow.presetting_video_quality;
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const getPanel = () => menu.getCurrentPanel()!.element;
const getRows = () => Array.from(getPanel().querySelectorAll<HTMLElement>('.zvp-menuitem'));
const getTexts = () => getRows().map((row) => row.textContent);
const getChecked = () =>
  getRows()
    .filter((row) => row.getAttribute('aria-checked') === 'true')
    .map((row) => row.textContent);

/** Clicks the rows with these texts, one after the other. */
function choose(...texts: string[]): void {
  // Looks the rows up again for each text, because a click may open another panel. Compares only
  // the start, because a row's text ends with its current choice: "Quality" finds "QualityAuto".
  for (const text of texts) {
    getRows()
      .find((row) => row.textContent!.startsWith(text))!
      .click();
    vi.advanceTimersByTime(300);
  }
}

function present(type: number): void {
  // The type must change before the events, because the quality row asks for it when
  // `videoplayerreset` arrives.
  vi.spyOn(api, 'getPresentingPlayerType').mockReturnValue(type);
  application.events.raiseInternalEvent('videoplayerreset', application.players.mainPlayer);
  const change = new PlayerStateChange(new PlayerState(StateFlag.Playing), new PlayerState());
  application.events.raiseInternalEvent('presentingplayerstatechange', change);
}

// A preset replaces the clicked key. As `hd2160` isn't among the three offered levels, the click
// finds no option: nothing is set and the menu stays open.
test.each([
  { preset: 'hd1080', clicked: '480p', chosen: ['hd1080'], shown: '1080pHD', isOpen: false },
  { preset: 'hd1080', clicked: 'Auto', chosen: ['hd1080'], shown: '1080pHD', isOpen: false },
  { preset: 'hd2160', clicked: '480p', chosen: [], shown: 'Auto', isOpen: true },
  { preset: undefined, clicked: '480p', chosen: ['large'], shown: '480p', isOpen: false },
])(
  'with the preset quality $preset, a click on $clicked chooses $chosen',
  ({ preset, clicked, chosen, shown, isOpen }) => {
    pageWindow.presetting_video_quality = preset;
    const setQuality = vi.spyOn(api, 'setPlaybackQuality');
    menu.showAnchored(button);
    choose('Quality', clicked);
    // `flat` turns the calls `[['hd1080']]` into `['hd1080']`, and no calls into `[]`.
    expect([setQuality.mock.calls.flat(), menu.isPopupShown()]).toEqual([chosen, isOpen]);
    // Opening the menu anew brings back the list with the "Quality" row, also where the click left
    // the quality panel open.
    menu.hide();
    menu.showAnchored(button);
    expect(getTexts()).toContain(`Quality${shown}`);
  },
);

test('the open menu follows changes by key and host', () => {
  menu.showAnchored(button);
  choose('Speed', '1.5');
  expect([api.getPlaybackRate(), getTexts()]).toEqual([1.5, ['Autoplay', 'Speed1.5', 'QualityAuto']]);
  choose('Speed');
  const rows = getRows();
  // Changes the speed past the menu, while its speed panel is open.
  application.commands.applyPlaybackRate(1);
  expect([getChecked(), getRows()]).toEqual([['Normal'], rows]);
});

test('a row that is added late moves no other row of the open menu, and is in its proper place the next time', () => {
  menu.showAnchored(button);
  const [, ...others] = getTexts();
  menu.addSettingsItem(new MenuItem(makeMenuItemTemplate(), 0, 'Late'));
  expect(getTexts()).toEqual(['Late', 'Autoplay', ...others]);
  // Rows are sorted only when the menu is shown, so it has to close and open again.
  menu.hide();
  menu.showAnchored(button);
  expect(getTexts()).toEqual(['Autoplay', ...others, 'Late']);
});

test('an ad takes the rows away, the one that is open too, and an empty menu closes', () => {
  button.focus();
  menu.showAnchored(button);
  // Leaves the quality panel open, so that the ad removes a row whose own panel is showing.
  choose('Quality');
  present(PlayerTypes.Ad);
  expect([menu.visible, document.activeElement]).toEqual([false, button]);
  // With no rows left, the request to open has no effect.
  menu.showAnchored(button);
  expect(menu.visible).toBe(false);
  present(PlayerTypes.Main);
  menu.showAnchored(button);
  expect(getTexts()).toHaveLength(3);
});

test('captions and their look reach the module as chosen, and the sample ends with the menu', () => {
  const english = { displayName: 'English', languageCode: 'en' };
  const given: unknown[] = [];
  const settings: Record<string, unknown> = { color: '#fff', fontSizeIncrement: 0 };
  const options: Record<string, unknown> = {
    track: {},
    tracklist: [english, { displayName: 'Deutsch' }],
    translationLanguages: [{ languageCode: 'fr', languageName: 'French' }],
  };
  application.slots.captions = {
    loaded: true,
    getDisplaySettings: () => settings,
    // Stores the changes, so that the panel reads them back, but records only the changes
    // themselves: `Object.assign` returns an object, which is truthy, so `&&` yields `changes`.
    updateDisplaySettings: (changes: object) => given.push(Object.assign(settings, changes) && changes),
    applyOption(name: string, value?: unknown) {
      // One method both reads and writes. A call without a value reads, and so does `tracklist`,
      // which is asked for with a parameter object.
      if (value === undefined || name === 'tracklist') return options[name];
      given.push({ [name]: value });
      // Stored before the event, so that listeners that read the track get the new one.
      options[name] = value;
      application.events.raiseApiEvent('captionschanged', value);
      return '';
    },
  } as unknown as CaptionsModule;

  menu.showAnchored(button);
  choose('Subtitles/CC');
  expect(getTexts()).toEqual(['Off', 'English', 'Deutsch', 'Auto-translate']);
  // The first click on "Auto-translate" does nothing, because captions are off.
  choose('Auto-translate', 'English', 'Subtitles/CC', 'Auto-translate', 'French');
  const french = { ...english, translationLanguage: { languageCode: 'fr', languageName: 'French' } };
  // `splice(0)` also empties the record, so the last check sees only what follows.
  expect(given.splice(0)).toEqual([{ track: english }, { track: french }]);

  choose('Subtitles/CC');
  // The header's second button opens the caption options here, and further down the override panel
  // of the font size.
  getPanel().querySelector<HTMLElement>('.zvp-panel-options')!.click();
  choose('Font size', '150%');
  expect(getChecked()).toEqual(['150%']);
  getPanel().querySelector<HTMLElement>('.zvp-panel-options')!.click();
  choose('Off');
  // With the 300 ms in `choose`, 2800 ms have passed since the click on "Off", so the sample's
  // 3000 ms aren't over when the menu closes. The 5000 ms after that show that the sample isn't
  // turned off twice.
  vi.advanceTimersByTime(2500);
  menu.close();
  vi.advanceTimersByTime(5000);
  expect(given).toEqual([
    { fontSizeIncrement: 1 },
    { sampleSubtitles: true },
    { fontSizeIncrementOverride: true },
    { sampleSubtitles: true },
    { sampleSubtitles: false },
  ]);
});
