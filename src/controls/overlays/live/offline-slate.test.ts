/*
 * Drives the offline slate through its owner on a fake application, with a fake clock and a fake
 * request class that records what is sent. `load` cues a live video whose player response carries
 * the slate's data, raises the data event by hand and leaves the player waiting. From there the
 * tests either push a status straight in with `tell`, or let the clock run until requests go out
 * and answer them by their index. Results are read from the slate's DOM, the owner and the events
 * raised.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerModuleApi } from '../../../player/api/module-api';
import { FakeApplication } from '../../../player/app/fake-application';
import { PlayerState, StateFlag } from '../../../player/state/player-state';
import type { OfflineSlateRenderer, PlayabilityStatus } from '../../../videodata/video-record-types';
import { FakeRequest } from '../../fake-request';
import { OfflineSlateOwner } from './offline-slate-owner';

/**
 * The fake clock starts at this time, in seconds, so a start of `NOW + 65` is exactly 65 seconds
 * away.
 */
const NOW = 1_600_000_000;
const { Buffering, Ended, Paused, Playing, Unstarted } = StateFlag;

let application: FakeApplication;
let owner: OfflineSlateOwner;
let slate: HTMLElement;

/**
 * Nests the renderer at the path where the slate looks for it. The default status is in lower
 * case, which works because the slate compares it in upper case.
 */
function makeStatus(renderer: OfflineSlateRenderer, status = 'live_stream_offline'): PlayabilityStatus {
  const liveStreamabilityRenderer = { offlineSlate: { liveStreamOfflineSlateRenderer: renderer } };
  return { status, liveStreamability: { liveStreamabilityRenderer } };
}

function setState(flags: number): void {
  application.players.mainPlayer.states.setPlayerState(new PlayerState(flags));
}

/** Loads a live video whose broadcast hasn't begun. */
function load(renderer: OfflineSlateRenderer, args = {}): void {
  const { loading, players, events } = application;
  const player_response = JSON.stringify({ playabilityStatus: makeStatus(renderer) });
  loading.cueVideoFromVars({ video_id: 'event', live_playback: '1', player_response, ...args });
  // Cueing is followed by this event by hand, so that listeners see the new data before the player
  // state changes.
  events.raiseInternalEvent('videodatachange', 'dataloaded', players.getMainVideoData(), 1);
  setState(Playing | Buffering);
}

const tell = (status: PlayabilityStatus) => application.events.raiseInternalEvent('livestatedata', status);
/**
 * Gives undefined if the slate has no such element, so a missing line can't pass for an empty one.
 */
const getText = (name: string) => slate.querySelector(`.zvp-offline-slate-${name}`)?.textContent;

beforeEach(() => {
  vi.useFakeTimers({ now: 1000 * NOW });
  // The list belongs to the class and outlives a test. The tests count from `sent[0]`, so it must
  // start empty.
  FakeRequest.sent = [];
  vi.stubGlobal('XMLHttpRequest', FakeRequest);
  application = new FakeApplication({ fflags: 'live_vesko_v2=true' });
  // Catches the element that the owner inserts, because the owner offers no access to it. This
  // must be in place before the owner exists.
  application.rootView.insertIntoPlayerLayer = (element) => {
    slate = element as HTMLElement;
  };
  owner = new OfflineSlateOwner(new PlayerModuleApi(application));
});

afterEach(() => {
  owner.dispose();
  application.dispose();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

// 90,061 is 86,400 + 3600 + 60 + 1, so each unit of the countdown shows a one. With 1 second left,
// the next tick reaches 0 and the main text takes the countdown's place.
test.each([
  [90_061, '1:01:01:01', '1:01:01:00'],
  [65, '1:05', '1:04'],
  [1, '0:01', 'Soon'],
  [0, 'Soon', 'Soon'],
])('%i seconds before the start the slate counts down: %s', (seconds, text, later) => {
  load({ canShowCountdown: true, scheduledStartTime: String(NOW + seconds), mainText: { simpleText: 'Soon' } });
  // No subtitle is given, hence the class for a single line of text.
  expect([getText('main-text'), slate.className]).toEqual([text, expect.stringContaining('single-text-line')]);
  vi.advanceTimersByTime(1000);
  expect(getText('main-text')).toBe(later);
});

// The upper limit belongs to the final day and the lower one doesn't: 86,400 and 86,341 count,
// 86,401 and 86,340 don't.
test.each([
  [86_401, false],
  [86_400, true],
  [86_341, true],
  [86_340, false],
])('%i seconds before the start is the final day: %s', (seconds, isFinalDay) => {
  load({ scheduledStartTime: String(NOW + seconds) });
  expect(slate.classList.contains('zvp-offline-slate-show-final-day')).toBe(isFinalDay);
});

test('the widest picture is shown, until a status comes without any', () => {
  // Two pictures are equally wide. The first of them, with index 1, has to win, because a later
  // one must be wider to replace it.
  const thumbnails = [120, 480, 480].map((width, i) => ({ url: `https://i.example/${i}`, width }));
  load({ thumbnail: { thumbnails } });
  // An empty list keeps the picture, while a status without the field, as below, removes it.
  tell(makeStatus({ thumbnail: { thumbnails: [] } }));
  expect(slate.style.backgroundImage).toBe('url("https://i.example/1")');
  tell(makeStatus({}));
  expect(slate.style.backgroundImage).toBe('');
});

// The last case has the same flags as the first. With `hlsdvr` the viewer may be behind the live
// edge, and then buffering has nothing to do with the broadcast.
test.each([
  ['buffers', Playing | Buffering, {}, true],
  ['has ended', Playing | Ended, {}, true],
  ['hasn’t started', Unstarted, {}, true],
  ['plays', Playing, {}, false],
  ['is paused', Paused, {}, false],
  ['buffers what was broadcast before', Playing | Buffering, { hlsdvr: '1' }, false],
])('of a live video that %s', (_what, flags, args, isShown) => {
  load({}, args);
  // `load` ends in the state Playing and Buffering, so the state under test must be set after it.
  setState(flags);
  expect(owner.isOfflineSlateShown()).toBe(isShown);
});

test('asks for the status every 15 seconds and at the start, and leaves with the video', () => {
  load({ scheduledStartTime: String(NOW + 20) });
  const countAfter = (seconds: number) => {
    vi.advanceTimersByTime(1000 * seconds);
    return FakeRequest.sent.length;
  };
  // The counts add up over 14, 15, 19 and 20 seconds: the first request goes out at 15, the second
  // at the start of the broadcast at 20, earlier than the regular one at 30.
  expect([14, 1, 4, 1].map(countAfter)).toEqual([0, 1, 1, 2]);
  const answer = { player_response: JSON.stringify({ playabilityStatus: { status: 'OK' } }) };
  // An answer that can't be parsed changes nothing, so the slate stays until a readable one
  // arrives.
  FakeRequest.sent[0].answer(200, 'player_response=damaged');
  expect(owner.isOfflineSlateShown()).toBe(true);
  FakeRequest.sent[1].answer(200, new URLSearchParams(answer).toString());
  // The elements are evaluated from left to right: visibility is read first, then a minute passes.
  // The count stays at 2, which shows that the requests have ended.
  expect([owner.isOfflineSlateShown(), countAfter(60)]).toEqual([false, 2]);

  load({}, { video_id: 'other' });
  expect(owner.isOfflineSlateShown()).toBe(true);
  // Takes out the events raised so far, so that the last check sees just the one from leaving the
  // live video.
  application.takeRaised('offlineslatestatechange');
  load({}, { live_playback: '0' });
  expect([owner.isOfflineSlateShown(), application.takeRaised('offlineslatestatechange')]).toEqual([false, [[false]]]);
});

test('a broadcast counts as cancelled once the service has refused it twice in a row', () => {
  load({});
  const waiting = { player_response: JSON.stringify({ playabilityStatus: makeStatus({}) }) };
  const refusal = { status: 'fail', errorcode: '100' };
  // The waiting answer in second place resets the count. The third answer is therefore a first
  // refusal again, and the fourth completes the pair.
  const hasFailed = [refusal, waiting, refusal, refusal].map((answer, i) => {
    // No start is scheduled, so each step of 15 seconds sends one request and `sent[i]` exists
    // when it is answered.
    vi.advanceTimersByTime(15_000);
    FakeRequest.sent[i].answer(200, new URLSearchParams(answer).toString());
    return application.players.mainPlayer.states.state.isError();
  });
  expect(hasFailed).toEqual([false, false, false, true]);
});

test('a reminder is set and taken back; what fails shows as before', () => {
  const reminder = {
    defaultText: { simpleText: 'Remind me' },
    toggledText: { simpleText: 'Reminder set' },
    defaultServiceEndpoint: { addUpcomingEventReminderEndpoint: { params: 'add' } },
    toggledServiceEndpoint: { removeUpcomingEventReminderEndpoint: { params: 'remove' } },
  };
  load({ actionButtons: [{ toggleButtonRenderer: reminder }] });
  const button = slate.querySelector('button')!;
  const click = () => {
    button.click();
    // The text is read before any answer arrives, so it shows that the button changes at once.
    return [button.textContent, JSON.parse(FakeRequest.sent[FakeRequest.sent.length - 1].body!).params];
  };
  expect(click()).toEqual(['Reminder set', 'add']);
  // The failed request puts the old text back, so the next click asks for `add` again.
  FakeRequest.sent[0].answer(500, '');
  expect(button.textContent).toBe('Remind me');
  click();
  FakeRequest.sent[1].answer(200, '{}');
  // The new data describes a reminder that isn't set. The viewer's choice outweighs it, so the
  // next click sends `remove`.
  tell(makeStatus({ actionButtons: [{ toggleButtonRenderer: reminder }] }));
  expect(click()).toEqual(['Remind me', 'remove']);
  // No answer comes to the removal. After 5 seconds it counts as failed, still well before the
  // first status request at 15 seconds could join the list.
  vi.advanceTimersByTime(5000);
  expect(button.textContent).toBe('Reminder set');
});
