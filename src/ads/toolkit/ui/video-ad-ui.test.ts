/*
 * Drives the whole ad UI in a document: `show` builds it in a fresh `player` element, `update`
 * stands in for the video's clock, and the tests click on elements and compare texts, styles and
 * the names collected in `events`. A test has to call `show` first, because `adUi` is set there
 * and both the helpers and the clean-up use it. The mode is that of the service's player unless a
 * test changes it before `show`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AdsRenderingSettings, adsSdkSettings } from '../core/settings';
import { createResourceCreative } from '../creatives/resource-choice';
import type { VastResource } from '../model/resource-creatives';
import type { TimeOffset } from '../model/time-offset';
import { VastIcon } from '../model/vast-icon';
import { type AdUiConfig, createAdUiConfig } from './ad-ui-config';
import { VideoAdUi } from './video-ad-ui';

let player: HTMLElement;
let adUi: VideoAdUi;
let events: string[];

beforeEach(() => {
  Object.assign(adsSdkSettings, { embeddedInPlayer: true, servicePlayerMode: true });
  vi.useFakeTimers();
  player = document.body.appendChild(document.createElement('div'));
  player.className = 'html5-video-player';
  events = [];
});

// Some tests dispose the UI themselves, so `dispose` has to bear a second call. The player must be
// empty even after the test whose second `show` throws: `adUi` is then still the earlier UI, and
// the failed one may not leave anything behind.
afterEach(() => {
  adUi.dispose();
  expect(player.childElementCount).toBe(0);
  player.remove();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

const heardEvents =
  'click skip skipshown PUBLISHER_INVOKED_SKIP why_this_ad_url why_this_ad_got_it videoIconClicked feedbackShown ' +
  'feedbackLike feedbackDislike zv-show-toast videoMuteClicked videoUnmuteClicked';

/**
 * Builds and shows the UI for an ad of 15 seconds. `changes` are laid over the finished config, so
 * they win over what `createAdUiConfig` took from the settings. `adUx` is an array in which the
 * position of a value tells which part it belongs to.
 */
function show(changes: Partial<AdUiConfig> = {}, skipOffset?: TimeOffset, adUx?: unknown[]): void {
  const settings = Object.assign(new AdsRenderingSettings(), { adUxConfig: adUx && [adUx] });
  const config = Object.assign(createAdUiConfig(false, skipOffset, false, settings), changes);
  config.setAdInfoTooltip(undefined, undefined);
  adUi = new VideoAdUi(config, player, 15_000, 1);
  for (const type of heardEvents.split(' ')) adUi.listen(type, () => events.push(type));
  adUi.show();
}

const find = (name: string) => player.querySelector<HTMLElement>(`.${name}`)!;
const seconds = (value: number): TimeOffset => ({ value, isPercent: false });
const update = (time: number, duration = 40) => adUi.update(time, 0, duration, 1, 1);

// 3725 seconds are 1:02:05, and at 3660 there are 65 left, or 1:05. A time past the end gives 0:00
// and nothing negative. A position of 0 leaves out the "of" text even if the total is 3.
test.for<[changes: Partial<AdUiConfig>, time: number, position: number, total: number, text: string]>([
  [{}, 0, 1, 1, 'Ad  · 1:02:05'],
  [{ torvikUi: true }, 3660, 2, 3, 'Ad 2 of 3  • 1:05'],
  [{ torvikUi: true }, 4000, 0, 3, 'Ad  • 0:00'],
  [{ showCountdown: false }, 0, 2, 3, 'Ad '],
])('%j at %d s as number %d of %d says %j', ([changes, time, position, total, text]) => {
  show(changes);
  adUi.update(time, 0, 3725, position, total);
  expect(find('videoAdUiAttribution').textContent).toBe(text);
});

test('outside the player the button that leads to the advertiser comes when the ad starts', () => {
  adsSdkSettings.servicePlayerMode = false;
  show({ showLearnMore: true, learnMoreWaitsForStart: true });
  const { style } = find('videoAdUiLearnMore');
  expect(style.display).toBe('none');
  adUi.setAdStarted();
  expect(style.display).toBe('');
});

test('the countdown leads to a button that skips once', () => {
  // 25% of 40 seconds are 10. The first update has a duration of 0 and must not settle the offset,
  // which would become 0 seconds.
  show({}, { value: 25, isPercent: true });
  update(0, 0);
  update(0.2);
  expect(find('videoAdUiPreSkipText').textContent).toBe('You can skip to video in 10');
  // Too early: before second 10 neither this click nor `skip` has an effect. The two updates after
  // it raise "skipshown" once between them.
  find('videoAdUiSkipButton').click();
  expect(adUi.skip()).toBe(false);
  update(10);
  update(10.1);
  update(10.2);
  find('videoAdUiSkipButton').click();
  expect(adUi.skip()).toBe(false);
  expect(events).toEqual(['skipshown', 'skip']);
});

test('the skip button steps back when nobody wants it, and returns under the pointer', () => {
  show({}, seconds(5));
  const showsOpacity = (time: number, opacity: string) => {
    update(time);
    // Gives the change of opacity a second of fake time before the style is read.
    vi.advanceTimersByTime(1000);
    expect(find('videoAdUiSkipContainer').style.opacity).toBe(opacity);
  };
  showsOpacity(5.1, '1');
  showsOpacity(20, '0.5');
  find('videoAdUiSkipButton').dispatchEvent(new MouseEvent('mouseover', { bubbles: true }));
  expect(find('videoAdUiSkipContainer').style.opacity).toBe('1');
  showsOpacity(21, '1');
  find('videoAdUiSkipButton').dispatchEvent(new MouseEvent('mouseout', { bubbles: true }));
  vi.advanceTimersByTime(5000);
  showsOpacity(27, '0.5');
});

test('the ad server colours and names the button; nonsense throws', () => {
  // `#F008` is short for `#FF000088`: 0x88 is 136, and 136 / 255 is about 0.533. Five digits fit
  // neither the short nor the long form.
  const withColor = (color: string) => [[[color], undefined, [['Weiter']]]];
  show({}, seconds(0), withColor('#F008'));
  const button = find('videoAdUiSkipButton');
  expect(button.style.backgroundColor).toBe('rgba(255, 0, 0, 0.533)');
  expect(button.textContent).toBe('Weiter');
  adUi.dispose();
  expect(() => show({}, seconds(0), withColor('#12345'))).toThrow("'#12345' is not a valid alpha hex color");
});

test('what tells why the ad is shown has the place of the buttons while it is open', () => {
  show({}, seconds(5));
  update(1);
  find('videoAdUiAttributionContainer').click();
  expect(find('videoAdUiPreSkipButton').style.display).toBe('none');
  // The opener has the focus first, as it would with the keyboard; the focus must then move into
  // the dialog.
  find('videoAdUiAttributionContainer').focus();
  find('videoAdUiAttributionContainer').click();
  expect(document.activeElement).toBe(find('videoAdUiWhyThisAdCloseButton'));
  find('videoAdUiPopupCloseIcon').click();
  expect(find('videoAdUiPreSkipButton').style.display).toBe('');
  find('videoAdUiAttributionContainer').click();
  // The dialog is open at this point. Disposing the UI closes it, and the last
  // "why_this_ad_got_it" must still be heard.
  adUi.dispose();
  expect(events).toEqual(['why_this_ad_url', 'why_this_ad_got_it', 'why_this_ad_url', 'why_this_ad_got_it']);
});

test.for<VastResource>([
  { resourceType: 'Html', content: 'i' },
  { resourceType: 'Static', creativeType: 'image/svg+xml', content: 'about:blank' },
])('an icon of the kind $resourceType lies where the ad wants it, and leads away', (resource) => {
  const pings: string[] = [];
  show();
  player.style.cssText = 'position:relative;width:400px;height:300px';
  find('videoAdUi').style.cssText += 'position:absolute;top:0;right:0;bottom:0;left:0';
  const clickThroughUrl = 'http://icon.test/';
  const creative = createResourceCreative('icon', { width: 40, height: 20 }, [resource]);
  const icon = new VastIcon(Object.assign(creative, { clickThroughUrl }), {
    program: 'AdChoices',
    xPosition: 'right',
    yPosition: '20',
    duration: -1,
    clickThroughUrl,
    clickTrackingUrls: ['http://icon.test/click'],
    viewTrackingUrls: [],
  });
  adUi.setAdIcons([icon]);
  update(1);
  // Replaced after the icon was drawn, so that its own picture isn't counted. From here on,
  // addresses given to images are recorded and not loaded.
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation((url) => pings.push(url));
  const outer = player.getBoundingClientRect();
  const inner = icon.getElement().getBoundingClientRect();
  expect([outer.right - inner.right, inner.top - outer.top]).toEqual([0, 20]);
  // Keeps the click on the link from opening its address.
  player.addEventListener('click', (event) => event.preventDefault());
  const link = document.elementFromPoint(inner.left + 5, inner.top + 5)!.closest('a')!;
  expect(link).toMatchObject({ href: clickThroughUrl, target: '_blank', rel: 'noopener', ariaLabel: 'AdChoices' });
  link.click();
  expect(events).toEqual(['videoIconClicked']);
  expect(pings).toEqual(['http://icon.test/click']);
});

test('viewers tell whether they like the ad, and take it back', () => {
  // The fillers matter, because values are found by position: they put the 2 at index 6 and the
  // text at index 14.
  const feedback = [true, ...Array(5), 2, ...Array(7), ['Thanks']];
  show({ showBrandInteraction: true }, undefined, [undefined, undefined, feedback]);
  update(1);
  update(2);
  const [like, dislike] = ['Like', 'Dislike'].map((name) => find(`videoAdUiBrandInteraction${name}Button`));
  // The second click on dislike takes the vote back: it shows a toast, but raises no other
  // feedback event.
  for (const button of [like, dislike, dislike]) button.click();
  const toast = 'zv-show-toast';
  expect(events).toEqual(['feedbackShown', 'feedbackLike', toast, 'feedbackDislike', toast, toast]);
  expect(player.querySelector('.selected, .optionSelected')).toBeNull();
});

test("the advertiser's card covers the player for its time", () => {
  const pings: string[] = [];
  const precap = ['Tea', 'http://tea.test/boat.png', 'Fold <b>', undefined, false];
  show({ macroValues: { CPN: 'c p' } }, undefined, [...Array(5), precap]);
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation((url) => pings.push(url));
  adUi.playBrandPrecap(2000);
  expect(find('videoAdUiBrandPrecapBrandMessage').textContent).toBe('Fold <b>');
  expect(player.classList.contains('zvp-ad-display-override')).toBe(true);
  // Goes 200 ms past the card's time, so that its last step has run as well.
  vi.advanceTimersByTime(2200);
  expect(player.classList.contains('zvp-ad-display-override')).toBe(false);
  expect(pings.map((url) => new URL(url).searchParams.get('event'))).toEqual(['impression', 'complete']);
  expect(new URL(pings[0]).searchParams.get('cpn')).toBe('c p');
});

test('an ad that must be seen whole tells when the video begins', () => {
  show({ showPreviewCountdown: true, showBumperCountdown: true, showMuteToggle: true });
  // The number is the remaining time rounded to the nearest second: 14.6 gives 15 and 14.4 gives
  // 14. At time 0 there is no number yet.
  for (const [time, text] of [
    [0, 'Your video will begin in '],
    [0.4, 'Your video will begin in 15'],
    [0.6, 'Your video will begin in 14'],
  ] as const) {
    update(time, 15);
    expect(find('videoAdUiPreSkipText').textContent).toBe(text);
  }
  find('videoAdUiMuteToggleButton').click();
  adUi.setMuteToggleState(true);
  find('videoAdUiMuteToggleButton').click();
  expect(events).toEqual(['videoMuteClicked', 'videoUnmuteClicked']);
});

test('without a picture of the video nothing tells that it follows, whatever opens and closes', () => {
  show({ showPreviewCountdown: true, showContentThumbnail: false });
  update(0, 15);
  // Closing the dialog shows the buttons again, which must not bring up a text where there was
  // none.
  find('videoAdUiAttributionContainer').click();
  find('videoAdUiPopupCloseIcon').click();
  expect(events).toEqual(['why_this_ad_url', 'why_this_ad_got_it']);
  expect(find('videoAdUiPreSkipContainer').textContent).toBe('');
});
