/*
 * Checks the speeds that an `ArrivalMeter` derives from bytes arriving on a faked clock. The tests
 * add bytes and then move the clock on, mostly by 100 ms, so that a time window of at least 250 ms
 * closes at every third step. The script cases replace the browser's list of loaded files before a
 * meter is created, because the meter reads that list only in its constructor.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ArrivalMeter } from './arrival-meter';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The first step only opens a time window. Windows then close at 300, 600 and 900 ms with 30,000
 * bytes each: 100,000 bytes per second.
 */
const STEADY = Array(10).fill(10_000);

// The numbers are the expected byte rate and capacity. The connection that gains speed has windows
// of 66,667 and 266,667: their average is 166,667, but the last is more than 1.2 times the one
// before, so there is no capacity yet. After the pause, the four stored windows are 100,000 twice
// and 0 twice.
test.each<[string, number[], number, number]>([
  ['a steady network', STEADY, 100_000, 100_000],
  ['too little to tell', [10_000, 10_000, 10_000], Number.NaN, Number.NaN],
  ['a connection that is still gaining speed', [0, 5000, 5000, 10_000, 20_000, 20_000, 40_000], 166_667, Number.NaN],
  ['a pause', [...STEADY, 0, 0, 0, 0, 0, 0], 50_000, 100_000],
])('%s', (_, bytesPerStep, byteRate, capacity) => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  const meter = new ArrivalMeter();
  for (const bytes of bytesPerStep) {
    meter.add(bytes);
    vi.advanceTimersByTime(100);
  }
  expect([meter.getByteRate(), meter.getCapacity()].map(Math.round)).toEqual([byteRate, capacity]);
  meter.add(1);
  expect(meter.isQuiet()).toBe(false);
  vi.advanceTimersByTime(1000);
  expect(meter.isQuiet()).toBe(true);
});

test('bursts of data make a single time window seem too fast', () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  const meter = new ArrivalMeter();
  // The last four windows are 100,000, 80,000, 120,000 and 100,000. The highest is 120,000, but
  // the highest average of two neighbours is only 110,000.
  for (const bytes of [...STEADY, 8000, 8000, 8000, 12_000, 12_000, 12_000, 10_000, 10_000, 10_000]) {
    meter.add(bytes);
    vi.advanceTimersByTime(100);
  }
  expect([meter.getCapacity(), meter.getCapacity(true)].map(Math.round)).toEqual([120_000, 110_000]);
});

test.each<[string, number[], number]>([
  ['the last half second tells of a drop', Array(15).fill(1000), 10_000],
  ['silence while an answer arrives is a drop, too', Array(15).fill(0), 0],
  ['so does a rise', Array(15).fill(50_000), 500_000],
  ['silence while the page itself was stopped says nothing', Array(60).fill(0), 100_000],
])('while a video plays, %s', (_, bytesPerStep, byteRate) => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  const meter = new ArrivalMeter();
  for (const bytes of [...STEADY, ...bytesPerStep]) {
    // Silence means no call at all, so the meter must infer it from the clock. After 1.5 seconds
    // it counts two silent windows. After 6 seconds, more than 5 have passed since anyone asked,
    // so it drops the open window and keeps the old rates.
    if (bytes) meter.add(bytes);
    vi.advanceTimersByTime(100);
  }
  expect(Math.round(meter.getLatestByteRate())).toBe(byteRate);
});

test.each<[string, number, number]>([
  ['shows that the network has recovered', 50_000, 500_000],
  ['of a few packets shows nothing', 5000, 100_000],
  ['that was no faster than before shows nothing', 10_000, 100_000],
])('a small answer %s', (_, bytes, byteRate) => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  const meter = new ArrivalMeter();
  for (const step of STEADY) {
    meter.add(step);
    vi.advanceTimersByTime(100);
  }
  // The meter adds 0.1 seconds to the duration, so 50,000 bytes count as 500,000 per second.
  // 10,000 bytes give exactly the old 100,000, and only a higher rate replaces it.
  meter.endAnswer(bytes, 0, 0);
  expect(Math.round(meter.getByteRate())).toBe(byteRate);
});

/** Times of a small script. Its answer has to wait for other files, as on a slow network. */
const smallScript = { requestStart: 0, responseStart: 600, responseEnd: 3400 };
/**
 * Takes 3000 ms after a wait of 50 ms. Both scripts together bring 300,000 bytes in that time,
 * hence 100,000 per second.
 */
const largeScript = { requestStart: 450, responseStart: 500, responseEnd: 3500 };
const hidden = { requestStart: 0, responseStart: 0, encodedBodySize: 0, transferSize: 0 };

test.each<[string, Partial<PerformanceResourceTiming>, Partial<PerformanceResourceTiming>, number]>([
  ['that took long tell of the network before the first media', smallScript, largeScript, 100_000],
  // If the server is far away, much of the time can be the slow start of the connection, so it isn't measured.
  ['whose server is far away tell nothing', smallScript, { ...largeScript, requestStart: 100 }, Number.NaN],
  [
    'that came quickly from a near server tell nothing',
    smallScript,
    { requestStart: 490, responseStart: 500, responseEnd: 800 },
    Number.NaN,
  ],
  [
    'of a host that keeps their times to itself tell nothing',
    { ...smallScript, ...hidden },
    { ...largeScript, ...hidden },
    Number.NaN,
  ],
  [
    'of which one came quickly tell only of a slow server',
    { ...smallScript, responseEnd: 700 },
    largeScript,
    Number.NaN,
  ],
])('scripts %s', (_, small, large, capacity) => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  // This wait of 310 ms matters when the large script waits longer: ten times 310 is more than its
  // 3000 ms, so it no longer counts as a long download.
  const answer = { requestStart: 100, responseStart: 410, responseEnd: 420 };
  const loads = [
    { name: 'https://a.test/get_video_info', encodedBodySize: 2000, transferSize: 2300, ...answer },
    { name: 'https://a.test/cached.css', encodedBodySize: 80_000, transferSize: 0, ...answer },
    { name: 'https://a.test/loader.js', encodedBodySize: 50_000, transferSize: 50_300, ...small },
    { name: 'https://a.test/base.js', encodedBodySize: 250_000, transferSize: 250_300, ...large },
  ];
  vi.spyOn(performance, 'getEntriesByType').mockReturnValue(loads as PerformanceResourceTiming[]);
  const meter = new ArrivalMeter();
  meter.restart();
  expect([meter.getScriptRate(), meter.getCapacity()].map(Math.round)).toEqual([capacity, Number.NaN]);
  // With rates from scripts, a first window of 100 ms is enough, so these 120 ms close one.
  // Without them it takes 250 ms, and the capacity stays NaN.
  for (const bytes of [0, 10_000]) {
    meter.add(bytes);
    vi.advanceTimersByTime(120);
  }
  expect(Math.round(meter.getCapacity())).toBe(capacity);
  // Scripts may be slower than media, so a segment isn't given up because of them.
  expect(meter.isMediaKnown()).toBe(Number.isNaN(capacity));
  meter.restart();
  expect(meter.getByteRate()).toBeNaN();
  // Media that arrives much faster shows that the network has recovered.
  const later = new ArrivalMeter();
  for (const bytes of [0, 100_000]) {
    later.add(bytes);
    vi.advanceTimersByTime(250);
  }
  expect(later.getByteRate()).toBe(400_000);
});
