/*
 * Runs `StatsPingReporter` on fake timers against a `FakePlayback`, and checks the requests that
 * come out. A test first calls `start`, which fills the shared variables, then `play`, and then
 * moves on with `pass` and `enter`. The clock and the media time are separate: `pass` moves the
 * clock in any state, but the media time only in state 8. Reading requests also empties the list,
 * so later checks see only what came after.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { PlayerState, PlayerStateChange } from '../state/player-state';
import { FakePlayback } from './fake-playback';
import { StatsPingReporter } from './ping-reporter';

const WATCH_TIME = '/api/stats/watchtime';

let playback: FakePlayback;
let reporter: StatsPingReporter;
let state: PlayerState;

function start(videoArgs?: PlayerArgs, configArgs?: PlayerArgs): void {
  playback = new FakePlayback(videoArgs, configArgs);
  reporter = new StatsPingReporter(playback.context);
  state = new PlayerState();
}

/**
 * Reports the change from the last state entered. The media time runs only if the flags are
 * exactly 8, so it stands still while buffering (9) or seeking (24), as it would in a real
 * element.
 */
function enter(flags: number): void {
  const previous = state;
  state = new PlayerState(flags);
  playback.isRunning = flags === 8;
  reporter.onStateChange(new PlayerStateChange(state, previous));
}

function play(): void {
  enter(8);
  reporter.beginReporting();
}

const takeWatchTimes = () => playback.takeSent(WATCH_TIME).map(({ params }) => params);

beforeEach(() => {
  vi.useFakeTimers();
});

// Disposes of the reporter while the fake clock is still in place, because its timers belong to
// that clock. Only the reporter of the last `start` is reached here.
afterEach(() => {
  reporter.dispose();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

describe('watch-time pings', () => {
  test('come after 10, 20, 30, 70 and 110 s, each with what was watched since the last', () => {
    start();
    play();
    const [{ params: playbackPing }] = playback.takeSent('/api/stats/playback');
    expect(playbackPing).toMatchObject({ ver: '2', docid: 'v', cmt: '0', rt: '0', len: '600', rtn: '10', fs: '0' });
    expect(playbackPing).not.toHaveProperty('state');
    playback.pass(111);
    const pings = takeWatchTimes();
    // Each ping's `rtn` is the `rti` of the next one, and each segment starts where the last one
    // ended. The steps are 10 s up to 30 s and 40 s after that.
    expect(pings.map(({ st, et, rti, rtn }) => [st, et, rti, rtn].join(' '))).toEqual([
      '0 10 10 20',
      '10 20 20 30',
      '20 30 30 70',
      '30 70 70 110',
      '70 110 110 150',
    ]);
    expect(pings[0]).toMatchObject({ state: 'playing', volume: '100', muted: '0' });
    // The fake gives rate 1, visibility 0 and mos 0, and such values are left out of the ping.
    for (const name of ['rate', 'vis', 'conn', 'cc', 'mos']) expect(pings[0]).not.toHaveProperty(name);
  });

  test('wait, like the quality report, for the browser to be online', () => {
    const onLine = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
    start();
    reporter.qoe.startReport();
    play();
    // Passes the pings due at 10 and 20 s, so two of them are waiting when the browser comes
    // online.
    playback.pass(21);
    expect(playback.sent).toEqual([]);
    // Changes the property before the event, so that a listener that reads it finds the new value.
    onLine.mockReturnValue(true);
    window.dispatchEvent(new Event('online'));
    const count = (name: string) => playback.sent.filter(({ path }) => path === `/api/stats/${name}`).length;
    expect(['playback', 'qoe', 'watchtime'].map(count)).toEqual([1, 1, 2]);
  });

  test('rest while the playback is paused', () => {
    start();
    play();
    playback.pass(4);
    enter(4);
    playback.pass(60);
    // A minute of pause brings just two pings: one closes the segment from 0 to 4, and the other
    // holds an empty one at 4.
    expect(takeWatchTimes().map(({ state, st, et }) => [state, st, et])).toEqual([
      ['paused', '0', '4'],
      ['paused', '4', '4'],
    ]);
    enter(8);
    playback.pass(60);
    expect(takeWatchTimes().length).toBeGreaterThan(0);
  });

  // The position is 4 when the pause begins. A move to 5.5 starts a new segment there, so the end
  // is 5.5 + 3 = 8.5. A move to 4.1 is small enough to count as watched, so the second segment
  // starts at 4 and ends at 7.1.
  test.each([
    ['leave out where the viewer went in a pause, in which nobody looks after the playback', 5.5, ['0,5.5', '4,8.5']],
    ['count what played after a pause before its event came', 4.1, ['0,4', '4,7.1']],
  ])('%s', (_, time, expected) => {
    start();
    play();
    playback.pass(4);
    const timerCount = vi.getTimerCount();
    enter(4);
    playback.pass(1);
    // One timer fewer: the regular look at the position rests during a pause.
    expect(vi.getTimerCount()).toBe(timerCount - 1);
    playback.time = time;
    playback.pass(1);
    enter(8);
    playback.pass(3);
    // The end sends the segments at once. Only 9 s have passed, so no timed ping has come before
    // it.
    enter(14);
    const [{ st, et }] = takeWatchTimes();
    expect([st, et]).toEqual(expected);
    playback.pass(20);
    expect(vi.getTimerCount()).toBe(0);
  });

  test('go on from now after the device has slept', () => {
    start();
    play();
    playback.pass(35);
    takeWatchTimes();
    // Moves the date without firing timers, as sleep does. The ping planned for 70 s then goes out
    // at 28,870 s and plans the next for 28,910 s, which is 28,840 s after its own plan. The one
    // after that is back to 40 s.
    vi.setSystemTime(Date.now() + 8 * 3600_000);
    playback.pass(100);
    expect(takeWatchTimes().map(({ rti, rtn }) => Number(rtn) - Number(rti))).toEqual([28_840, 40]);
  });

  test('close a segment at seeks, on muting, and once for a dragged volume', () => {
    start();
    play();
    playback.pass(2);
    playback.time = 100;
    playback.pass(1);
    playback.time = 50;
    playback.pass(1);
    playback.options = { volume: 100, mos: 1 };
    playback.pass(1);
    // Each volume lasts only 0.2 s, so 80 and 60 must not get segments of their own. A single new
    // segment starts once the volume has settled at 40.
    for (const volume of [80, 60, 40]) {
      playback.options = { volume, mos: 1 };
      playback.pass(0.2);
    }
    playback.pass(5);
    const [{ st, et, muted, volume }] = takeWatchTimes();
    // Whole seconds are enough here, since the exact tenth at which a change is noticed doesn't
    // matter.
    expect(st.split(',').map(Number).map(Math.floor)).toEqual([0, 100, 50, 51, 54]);
    expect(et.split(',').map(Number).map(Math.floor)).toEqual([2, 101, 51, 54, 57]);
    expect([muted, volume]).toEqual(['0,0,0,1,1', '100,100,100,100,40']);
  });

  test('leave out a drag of the slider, but not what plays before the seek’s end is noticed', () => {
    start();
    play();
    playback.pass(3);
    // Drags in 48 steps of 1 s, first with the playing flag and then with the paused one, which
    // takes the position from 3 to 51. The steps take 4.8 s of clock time, so the whole test stays
    // below the 10 s of the first timed ping.
    for (const flags of [8 | 32, 4 | 32]) {
      for (let step = 0; step < 24; step++) {
        playback.time++;
        enter(flags);
        playback.pass(0.1);
      }
    }
    enter(8 | 16);
    playback.pass(1);
    // The position moves while the flags still say seeking. These 0.3 s belong to the second
    // segment, which therefore runs from 51 to 52.3 after another second of playback.
    playback.time += 0.3;
    reporter.updateWatchTime();
    enter(8);
    playback.pass(1);
    enter(14);
    const [{ st, et }] = takeWatchTimes();
    expect([st, et]).toEqual(['0,51', '3,52.3']);
  });

  test.each([
    {},
    // With visitor data, the pings are sent with a header.
    { visitor_data: 'v' },
  ])('leave nothing for later when the browser puts the page aside: %o', (videoArgs) => {
    start(videoArgs, { send_visitor_id_header: '1' });
    play();
    playback.pass(3);
    reporter.qoe.sendQoeReport();
    // No request has an empty path, so this returns nothing and just empties the list.
    playback.takeSent('');
    // A persisted page may come back from the browser's cache, so the reporter has to send what it
    // holds but go on afterwards. The final ping comes only with `finishReporting`.
    window.dispatchEvent(new PageTransitionEvent('pagehide', { persisted: true }));
    expect(playback.sent.map(({ path }) => path)).toEqual([WATCH_TIME, '/api/stats/qoe']);
    playback.pass(2);
    reporter.finishReporting();
    expect(takeWatchTimes().map(({ st, et, final }) => [st, et, final])).toEqual([
      ['0', '3', undefined],
      ['3', '5', '1'],
    ]);
  });

  test('end with the playback or with its disposal', () => {
    start();
    play();
    playback.pass(3);
    enter(14);
    expect(takeWatchTimes().map(({ et, final }) => [et, final])).toEqual([['3', undefined]]);
    reporter.finishReporting();
    // The second call must not send another final ping.
    reporter.finishReporting();
    expect(takeWatchTimes().map(({ final }) => final)).toEqual(['1']);
    expect(vi.getTimerCount()).toBe(0);
  });
});

// Each row gives the flags, and then the phases expected after N and PL. The time away shows up as
// SU if the state has the playing flag (8 or 9), while a pause simply stays PA.
test.each([
  [8, 'SU', 'PL'],
  [9, 'B', 'SU', 'B'],
  [4, 'PA'],
])(
  'time in which the viewer is on another page counts neither as playing nor as a stall: state %i',
  (flags, ...phases) => {
    start();
    play();
    playback.pass(1);
    enter(flags);
    window.dispatchEvent(new PageTransitionEvent('pagehide', { persisted: true }));
    // Lets a minute go by without firing timers, as for a page that is frozen in the cache.
    vi.setSystemTime(Date.now() + 60_000);
    window.dispatchEvent(new PageTransitionEvent('pageshow', { persisted: true }));
    reporter.qoe.sendQoeReport();
    const entries = playback.takeSent('/api/stats/qoe').flatMap(({ params }) => params.vps?.split(',') ?? []);
    const letters = entries.map((entry) => entry.split(':')[1]);
    // Drops repeats of the same letter in a row, so that only the order of the phases counts and
    // not how many entries each one has.
    expect(letters.filter((letter, i) => letter !== letters[i - 1])).toEqual(['N', 'PL', ...phases]);
  },
);

test('the delay ping goes out once, together with the remarketing addresses', () => {
  start({ delay: '5', remarketing_url: '/remarketing' });
  vi.spyOn(playback.context.videoData, 'isReadyToPlay').mockReturnValue(true);
  play();
  // Goes on past the delay of 5 s, so that a ping sent again at a later update would be noticed.
  for (let second = 0; second < 8; second++) {
    playback.pass(1);
    reporter.updateWatchTime();
  }
  const paths = playback.sent.map(({ path }) => path);
  expect(paths.filter((path) => /delayplay|remarketing/.test(path))).toEqual(['/api/stats/delayplay', '/remarketing']);
});

test('dropped frames add up over all sources that the element gets', () => {
  start();
  play();
  // The total falls from 100 to 90 and then to 0, which shows that the element got a new source
  // and its counters began anew. So the counts add up as 3 + 4 + 0 = 7.
  for (const [droppedVideoFrames, totalVideoFrames] of [
    [3, 100],
    [4, 90],
    [0, 0],
  ]) {
    playback.frames = { droppedVideoFrames, totalVideoFrames };
    reporter.updateWatchTime();
  }
  reporter.finishReporting();
  expect(playback.takeSent('/api/stats/qoe').map(({ params }) => params.df)).toEqual(['0.000:7']);
});

test('a live video’s viewers are counted only when it asks for it', () => {
  start({ live_playback: '1', enable_vemmet: '1' });
  play();
  playback.pass(60);
  expect(playback.takeSent('/live_204').map(({ params }) => params.metric)).toEqual([
    'playback',
    'heartbeat',
    'heartbeat',
  ]);
  // The new fake replaces the captured globals and starts with an empty list, so the first
  // playback's requests don't count here.
  start({ live_playback: '1' });
  play();
  expect(playback.takeSent('/live_204')).toEqual([]);
});

test('the visitor’s id goes to the page’s own service only', () => {
  start({ visitor_data: 'who' }, { send_visitor_id_header: '1' });
  const open = vi.spyOn(XMLHttpRequest.prototype, 'open');
  // The fake doesn't catch `XMLHttpRequest`, so `send` is stubbed to keep the request from going
  // out.
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
  const setHeader = vi.spyOn(XMLHttpRequest.prototype, 'setRequestHeader');
  reporter.sendPingWithVisitorId('https://elsewhere.example/a');
  expect(open).not.toHaveBeenCalled();
  reporter.sendPingWithVisitorId('/b');
  expect(setHeader).toHaveBeenCalledWith('X-Norb-Visitor-Id', 'who');
});

test('credentials never leave an insecure page', () => {
  start({ oauth_token: 'secret', vss_credentials_token: 'secret' });
  // Makes sure that both tokens were read from the arguments. Otherwise the last check would pass
  // even if nothing held them back.
  expect(playback.context.videoData).toMatchObject({ oauthToken: 'secret', vssCredentialsToken: 'secret' });
  play();
  reporter.finishReporting();
  expect(playback.sent.map(({ path }) => path)).toEqual(
    ['playback', 'watchtime', 'qoe'].map((kind) => `/api/stats/${kind}`),
  );
  // The serialized list covers paths, parameters and bodies alike.
  expect(JSON.stringify(playback.sent)).not.toContain('secret');
});
