/*
 * Drives the ad info dialog as a viewer would, by clicking its elements, and checks the order of
 * the events that reach its opener. `open` builds a dialog in a fresh player element and logs
 * those events in `events`. Image addresses are caught in `pings`, so a test can tell reported
 * events from addresses that the dialog requests itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { adsSdkSettings } from '../core/settings';
import { TrackingEvents } from '../model/tracking-events';
import { createExtension, type MuteAdInfo, type WhyThisAdInfo } from '../model/vast-extensions';
import { AdInfoPopup } from './ad-info-popup';

let player: HTMLElement;
let events: string[];
let pings: string[];

beforeEach(() => {
  adsSdkSettings.servicePlayerMode = true;
  player = document.body.appendChild(document.createElement('div'));
  events = [];
  pings = [];
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation((url) => pings.push(url));
});

afterEach(() => {
  player.remove();
  vi.restoreAllMocks();
});

function open(whyThisAdInfo?: WhyThisAdInfo, muteAdInfo?: MuteAdInfo): void {
  const opener = new EventDispatcher();
  const names =
    'why_this_ad_url why_this_ad_got_it why_this_ad_settings_url mute_interaction_url mute_url mute_undo_url';
  // The dialog raises its events on a dispatcher of its own, whose parent is this opener. Logging
  // them here shows that they are passed on.
  for (const type of [...names.split(' '), 'MUTE_AD']) opener.listen(type, () => events.push(type));
  new AdInfoPopup(whyThisAdInfo, muteAdInfo).openAdInfoPopup(player, opener);
}

/**
 * Throws if the element is missing, so a step that isn't on screen fails the test.
 */
const click = (name: string) => player.querySelector<HTMLElement>(`.${name}`)!.click();

test('reasons are texts, whatever they hold', () => {
  open(
    createExtension({
      menuText: 'Why?',
      gotItText: 'OK',
      targetingReasonHeader: '<img src=x onerror=alert(1)>',
      targetingReasons: ['The video', '<b>Your place</b>|'],
      genericMessageParts: ['See ', '{{link}}', '.'] as const,
      learnMoreText: 'Learn more',
    }),
  );
  const reasons = Array.from(player.querySelectorAll('li'), ({ textContent }) => textContent);
  // The bar at the end of the second reason is replaced by a space and a link, whose text is
  // "Learn more". The markup before it stays plain text.
  expect(reasons).toEqual(['The video', '<b>Your place</b> Learn more']);
  // A part that looks like a placeholder is shown as it is, not filled in.
  expect(player.querySelector('.videoAdUiWhyThisAdGenericMessage')!.textContent).toBe('See {{link}}.');
  expect(player.querySelector('img, b')).toBeNull();
});

const makeMuteInfo = (...labels: string[]) => {
  const trackingEvents = new TrackingEvents();
  // Without an address for this event, the survey gets an empty undo text.
  trackingEvents.addTrackingUrl('mute_undo_url', 'http://ads.test/undo');
  const surveyOptions = labels.map((label) => ({ label, url: `http://ads.test/${label}` }));
  return createExtension({ hoverText: 'Stop', undoText: 'Undo', surveyOptions }, trackingEvents);
};
const OPENED = ['why_this_ad_url', 'mute_interaction_url'];
const MUTED = ['MUTE_AD', 'why_this_ad_got_it'];

test('an ad is muted once the viewer is sure', () => {
  open(undefined, makeMuteInfo());
  click('videoAdUiWhyThisAdMute');
  click('videoAdUiMuteCancel');
  click('videoAdUiWhyThisAdMute');
  click('videoAdUiMuteConfirm');
  // Cancelling returns to the first step, so the second attempt repeats mute_interaction_url but
  // not why_this_ad_url.
  expect(events).toEqual([...OPENED, 'mute_interaction_url', 'mute_url', ...MUTED]);
  expect(player.childElementCount).toBe(0);
});

// In the survey, mute_url comes as soon as the question is shown, so it precedes the last events
// in all three cases. Just the confirm button sends the address of the chosen option, here the
// second one, "often".
test.for<[button: string, events: string[], pings: string[]]>([
  ['videoAdUiMuteConfirm', MUTED, ['http://ads.test/often']],
  ['videoAdUiMuteCancel', MUTED, []],
  ['videoAdUiMuteUndo', ['mute_undo_url', 'why_this_ad_got_it'], []],
])('asked for the reason, the viewer may click %s', ([button, lastEvents, sent]) => {
  open(undefined, makeMuteInfo('dull', 'often'));
  click('videoAdUiWhyThisAdMute');
  click('videoAdUiMuteConfirm');
  click('videoAdUiMuteOption1');
  click(button);
  expect(events).toEqual([...OPENED, 'mute_url', ...lastEvents]);
  expect(pings).toEqual(sent);
});
