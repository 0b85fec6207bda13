/*
 * Drives a quality reporter through a simulated playback and compares the parameters of the
 * requests it sends. A test feeds in state flags, values or samples, moves the fake clock, then
 * takes what was sent to `PATH`. Taking also removes, so a later call shows just the newer
 * reports. `playback` and `reporter` are shared, but replaced before each test.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { PlayerState } from '../state/player-state';
import { FakePlayback } from './fake-playback';
import { QoeStatsReporter } from './qoe-report';

const PATH = '/api/stats/qoe';

let playback: FakePlayback;
let reporter: QoeStatsReporter;

function start(videoArgs?: PlayerArgs, configArgs?: PlayerArgs): void {
  playback = new FakePlayback(videoArgs, configArgs);
  reporter = new QoeStatsReporter(playback.context);
  reporter.startReport();
}

/**
 * In the expected reports, flags 9 show up as phase B, 8 as PL, 4 as PA and 14 as EN.
 */
const enter = (flags: number) => reporter.recordQoePlaybackState(new PlayerState(flags));
const takeReports = () => playback.takeSent(PATH).map(({ params }) => params);

beforeEach(() => {
  // Must come before `start()`, so that timers set there run on the fake clock.
  vi.useFakeTimers();
  start();
});

afterEach(() => {
  reporter.dispose();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

describe('sending', () => {
  test('every ten seconds what happened; a quiet playback shows every 30 s that it runs', () => {
    enter(9);
    playback.pass(2);
    enter(8);
    playback.pass(8);
    const [first] = takeReports();
    expect(first).toMatchObject({ event: 'streamingstats', seq: '1', docid: 'v', user_intent: '0' });
    expect(first.vps).toBe('0.000:N,0.000:B,2.000:PL,10.000:PL');
    playback.pass(30);
    // Nothing changed after 10 s, so the next report is due at 10 + 30 = 40 s.
    expect(takeReports().map(({ seq, vps }) => [seq, vps])).toEqual([['2', '40.000:PL']]);
    enter(4);
    playback.pass(60);
    expect(takeReports().map(({ vps }) => vps)).toEqual(['40.000:PA']);
  });

  test('a long list goes into the body, and values can’t forge parameters', () => {
    reporter.addQoeCustomValue('a', 'x&seq=9#+%', true);
    reporter.addQoeCustomValue('a', 'again', true);
    // Twelve entries make 99 characters with commas, and `&lra=` brings them to 104, just over the
    // limit of 100 for the address.
    for (let i = 0; i < 12; i++) reporter.recordQoeEvent(i, 'lra', [i]);
    reporter.sendQoeReport();
    const [{ params, body }] = playback.takeSent(PATH);
    expect([params.ctmp, params.seq]).toEqual(['a:x&seq=9#+%', '1']);
    expect(new URLSearchParams(body).get('lra')).toMatch(/^0\.000:0,.*,11\.000:11$/);
  });

  test('a large report leaves at once, in one request', () => {
    reporter.addQoeCustomValue('a', 'x'.repeat(1000));
    reporter.addQoeCustomValue('b', 'x'.repeat(1000));
    // Runs timers that are already due without moving the clock.
    vi.advanceTimersByTime(0);
    expect(takeReports()).toHaveLength(1);
  });

  test('an error and the end are reported at once', () => {
    const errorInfo = { errorCode: 'auth', errorDetail: 'sec.1', message: '', subreason: '' };
    reporter.recordQoePlaybackState(new PlayerState(128, errorInfo));
    const [{ error, vps }] = takeReports();
    expect([error, vps]).toEqual(['0.000:auth:0.000:sec.1', '0.000:N,0.000:ER']);
    enter(14);
    expect(takeReports()[0].vps).toBe('0.000:EN');
  });

  test('a playback that floods the service is cut off and keeps nothing', () => {
    // Sets the private counter close to the cutoff instead of sending thousands of reports.
    Reflect.set(reporter, 'sequence', 6998);
    for (const label of ['a', 'b', 'c']) {
      reporter.addQoeCategory(label);
      reporter.sendQoeReport();
    }
    expect(takeReports().map(({ cat }) => cat)).toEqual(['a']);
    expect(reporter.entries.isEmpty()).toBe(true);
  });
});

test('a sample has new bytes only, and the smaller buffer', () => {
  const sample = (bytesReceived: number, elapsedSeconds: number, audioReadahead: number) => {
    playback.stats = { ...playback.stats, bytesReceived, elapsedSeconds, videoReadahead: 4.2, audioReadahead };
    reporter.recordQoeSample();
  };
  sample(1000, 1, Number.NaN);
  sample(1000, 1, 3.1);
  sample(1500, 1.5, 5);
  playback.frames = { droppedVideoFrames: 3, totalVideoFrames: 100 };
  reporter.sendQoeReport();
  const [{ bwm, bh, df, vis }] = takeReports();
  // Bytes: 1500 - 1000 = 500 in 1.5 - 1 = 0.5 s. The fourth `bh` entry comes from sending, which
  // takes a sample itself.
  expect([bwm, bh, df, vis]).toEqual([
    '0.000:500:0.500',
    '0.000:4.200,0.000:3.100,0.000:4.200,0.000:4.200',
    '0.000:3',
    '0.000:0',
  ]);
});

test.each([
  [10, 1],
  [100, 0],
])('three waits of 6 s, each after %i s of playing, raise %i alerts', (playing, alerts) => {
  // This first wait of 20 s precedes any playing, so it doesn't count.
  enter(9);
  playback.pass(20);
  for (let i = 0; i < 3; i++) {
    enter(8);
    playback.pass(playing);
    enter(9);
    playback.pass(6);
  }
  // Ends the third wait. The total reaches 12 s after the second one, with 20 s or 200 s played;
  // 200 is above the limit of 180.
  enter(8);
  expect(playback.onConnectionIssue).toHaveBeenCalledTimes(alerts);
});
