import { beforeAll, expect, test } from 'vitest';
import { segmentSizes as sizes } from '../service/ladders/made-file';
import { bundleSimulatedPlayer } from '../tools/simulation.mjs';
import { judgeVisit } from './judge';
import { makePlan } from './make-plan';
import { type PlayerScript, partFiles, readPlayerScript } from './player-script';
import { listedTimes } from './random-plan';
import { type Action, playVisit, type VisitPlan } from './visit';

const live = { kind: 'live' } as const;
const dvr = { kind: 'dvr' } as const;
const manifest = { kind: 'manifest' } as const;

/** The viewer pauses the video between these two seconds. */
const pause = (from: number, to: number): Action[] => [
  { time: from, kind: 'pause' },
  { time: to, kind: 'play' },
];

let script: PlayerScript;

beforeAll(async () => {
  script = readPlayerScript(await bundleSimulatedPlayer(partFiles));
});

/**
 * `start`: seconds until the first picture, at most. `stopped`: seconds in which playback stands still, at most. `share`:
 * the picture's height, compared with the best possible one, at least. `changes`: of the quality, at most.
 */
type Limits = [start: number, stopped: number, share: number, changes: number];

test.each<[what: string, limits: Limits, plan: VisitPlan]>([
  ['700 kbit/s', [2, 0, 0.93, 5], makePlan({ network: 700, seconds: 40 })],
  ['3000 kbit/s, a little too few for 1080p', [2, 0, 0.96, 3], makePlan({ network: 3000, seconds: 40 })],
  ['a network that gets fast', [2, 0, 0.93, 4], makePlan({ network: { 0: 1500, 15: 8000 }, seconds: 50 })],
  ['a network that drops', [1.5, 0, 0.91, 6], makePlan({ network: { 0: 5000, 15: 700, 25: 5000 } })],
  [
    'a drop while a long segment arrives',
    [1, 0, 0.87, 4],
    makePlan({ network: { 0: 25_000, 12: 900, 40: 25_000 }, segmentSeconds: 10 }),
  ],
  [
    'a seek',
    [2, 0, 0.88, 3],
    makePlan({ network: 2500, actions: [{ time: 10, kind: 'seek', value: 60 }], seconds: 40 }),
  ],
  [
    'a seek back to a low picture, with much buffered',
    [1, 0, 0.96, 3],
    makePlan({
      quality: 'hd720',
      network: { 0: 15_000, 9: 600, 35: 15_000 },
      segmentSeconds: 5,
      actions: [{ time: 70, kind: 'seek', value: -60 }],
      seconds: 95,
    }),
  ],
  [
    'a seek back to the start of a short video, whose end can then get a better picture',
    [1.5, 0, 0.9, 5],
    makePlan({
      network: 1310,
      service: { length: 36 },
      actions: [{ time: 32, kind: 'seek', value: -32 }],
      seconds: 69,
    }),
  ],
  [
    'a seek into the segment that is arriving',
    [2.5, 0, 0.85, 3],
    makePlan({
      quality: 'large',
      network: 551,
      delay: 300,
      sizes,
      segmentSeconds: 5,
      actions: [{ time: 21, kind: 'seek', value: 7 }],
      seconds: 30,
    }),
  ],
  [
    'double speed',
    [2, 0, 0.89, 5],
    makePlan({ network: 4000, actions: [{ time: 10, kind: 'rate', value: 2 }], seconds: 40 }),
  ],
  ['no network for 8 seconds', [2, 2, 0.9, 6], makePlan({ network: { 0: 2500, 15: 0, 23: 2500 }, seconds: 50 })],
  [
    '4300 kbit/s, enough for the first segments only',
    [1.5, 0, 0.98, 3],
    makePlan({ network: 4300, sizes, segmentSeconds: 5, seconds: 40 }),
  ],
  [
    'a little too few for short segments',
    [1.5, 0, 0.69, 4],
    makePlan({ network: 3170, delay: 80, sizes, segmentSeconds: 2, service: { length: 12 }, seconds: 20 }),
  ],
  [
    'a drop to half of what is needed',
    [1.5, 0, 0.92, 4],
    makePlan({ quality: 'large', network: { 0: 1995, 9: 665 }, delay: 80, sizes, segmentSeconds: 5, seconds: 40 }),
  ],
  [
    "the page's scripts, after a visit on a faster network",
    [2, 0, 0.98, 1],
    makePlan({ quality: 'large', network: 1560, delay: 130, segmentSeconds: 5, remembered: 21_000, seconds: 30 }),
  ],
  [
    'a drop while a long answer arrives, whose first segment is small',
    [1, 0, 0.78, 3],
    makePlan({ quality: 'large', network: { 0: 6000, 10.2: 500 }, sizes: [1, 1, 1, 1, 1, 1, 1, 0.25], seconds: 50 }),
  ],
  [
    'an ad before the video, whose first picture is there by then',
    [5.4, 0, 0.91, 1],
    makePlan({ network: 3500, adSeconds: 5, seconds: 20 }),
  ],
  [
    'long segments, and a network that becomes slower and slower',
    [2.6, 0, 0.92, 3],
    makePlan({
      seed: 4,
      size: 0.7,
      quality: 'hd720',
      network: { 0: 900, 10: 1300, 22: 620, 31: 400 },
      delay: 300,
      segmentSeconds: 10,
      smallest: 0.76,
      seconds: 45,
    }),
  ],
  [
    'the end of a short video in a low picture: it is not fetched again and again',
    [2, 13, 0.82, 4],
    makePlan({
      seed: 347339,
      service: { length: 26 },
      network: { 0: 2400, 20.6: 0, 38.5: 2400 },
      delay: 141,
      smallest: 0.506,
    }),
  ],
  [
    'a long drop on a slow network: what is buffered is not fetched again',
    [2.5, 0, 0.86, 5],
    makePlan({
      seed: 143887,
      quality: 'hd720',
      network: { 0: 736, 24.8: 175, 47.5: 736 },
      delay: 242,
      segmentSeconds: 10,
      smallest: 0.6526510902913287,
      sizes,
      remembered: 10_572,
      service: { length: 46 },
    }),
  ],
  [
    'no network for 8 seconds, after a visit on a far slower one: the quality stays',
    [0.7, 0, 0.98, 0],
    makePlan({
      seed: 442203,
      network: { 0: 44_068, 6.35: 0, 14.3: 44_068 },
      delay: 124,
      segmentSeconds: 5,
      smallest: 0.553,
      sizes,
      remembered: 351,
      service: { length: 64 },
      seconds: 30,
    }),
  ],
  ['a far server', [3, 0, 0.93, 2], makePlan({ network: 3000, delay: 350, seconds: 30 })],
  ['a short video', [2, 0, 0.81, 2], makePlan({ network: 3000, service: { length: 30 }, seconds: 40 })],
  [
    'answers that begin late',
    [2, 8.5, 0.8, 2],
    makePlan({
      network: 3000,
      service: { faults: [{ kind: 'late', from: 8, to: 20, isFirstOnly: false }] },
      seconds: 40,
    }),
  ],
  [
    'a deep drop while sound is about to be requested',
    [1, 0, 0.73, 2],
    makePlan({
      network: { 0: 3000, 9: 300, 14: 3000 },
      delay: 50,
      sizes,
      segmentSeconds: 5,
      size: 0.58,
      smallest: 0.52,
      seconds: 20,
    }),
  ],
  [
    'a drop just after a seek, on a far server',
    [3, 0, 0.67, 3],
    makePlan({
      network: { 0: 1450, 21: 650 },
      delay: 367,
      segmentSeconds: 2,
      smallest: 0.7,
      actions: [{ time: 19.4, kind: 'seek', value: 15 }],
      seconds: 30,
    }),
  ],
  [
    'double speed on a far server, just after the start',
    [3, 0, 0.88, 3],
    makePlan({
      network: 1209,
      delay: 353,
      segmentSeconds: 2,
      smallest: 0.94,
      actions: [{ time: 5.1, kind: 'rate', value: 2 }],
      seconds: 20,
    }),
  ],
  ['live, a deep drop', [1, 0, 0.93, 4], makePlan({ service: live, network: { 0: 50_000, 12: 300, 27: 50_000 } })],
  [
    'live, the next drop while a better picture replaces the buffered one',
    [1, 0, 0.82, 7],
    makePlan({ service: live, network: { 0: 50_000, 12: 700, 45: 8000, 47: 300, 62: 8000 }, seconds: 75 }),
  ],
  [
    'live, a better picture for segments that arrive again after a jump to the newest media',
    [1, 0, 0.98, 4],
    makePlan({
      service: live,
      segmentSeconds: 2,
      network: { 0: 50_000, 12: 300, 25.5: 50_000 },
      actions: pause(25, 25.5),
      seconds: 80,
    }),
  ],
  [
    'live, a lost segment among lower ones',
    [1, 0, 0.89, 4],
    makePlan({
      service: { ...dvr, lost: [105] },
      flags: listedTimes,
      surplus: 0.04,
      network: { 0: 50_000, 12: 300, 27: 50_000 },
      seconds: 80,
    }),
  ],
  [
    'live, a lost segment while the servers answer late',
    [3, 13, 0.83, 1],
    makePlan({
      service: { ...dvr, lost: [202], faults: [{ kind: 'late', from: 9, to: 26, isFirstOnly: false }] },
      flags: listedTimes,
      quality: 'large',
      segmentSeconds: 2,
      network: 970,
      seconds: 34,
    }),
  ],
  [
    'live, a lost segment, a pause, and then silent servers: playback goes on behind it',
    [2, 4.2, 0.98, 0],
    makePlan({
      service: { ...dvr, age: 1368, lost: [136], faults: [{ kind: 'silent', from: 47, to: 53, isFirstOnly: false }] },
      flags: listedTimes,
      quality: 'hd720',
      segmentSeconds: 10,
      network: 20_000,
      delay: 147,
      actions: pause(21.6, 38.1),
      seconds: 65,
    }),
  ],
  [
    'live in 720p, a deep drop',
    [1.5, 0, 0.89, 5],
    makePlan({ service: dvr, quality: 'hd720', network: { 0: 15_000, 12: 300, 27: 15_000 } }),
  ],
  ['live, just begun', [4.5, 0, 0.98, 1], makePlan({ service: { ...live, age: 2 }, delay: 70, seconds: 20 })],
  ['live, a lost segment at the start', [3.5, 0, 0.98, 3], makePlan({ service: { ...live, lost: [96] }, seconds: 20 })],
  [
    'live, a pause before the first picture',
    [3.5, 0, 0.91, 3],
    makePlan({
      service: live,
      network: 1200,
      actions: pause(1, 1.5),
      seconds: 30,
    }),
  ],
  [
    'live, the viewer chooses a quality before the first picture',
    [5, 0, 0.9, 2],
    makePlan({
      service: dvr,
      flags: listedTimes,
      network: 2000,
      actions: [{ time: 1.5, kind: 'quality', value: 480 }],
      seconds: 20,
    }),
  ],
  [
    'live, twice as large as declared',
    [7, 0, 0.94, 2],
    makePlan({ service: live, size: 2, network: 5000, seconds: 50 }),
  ],
  [
    'live, twice as large as declared, long segments',
    [5.8, 0, 0.92, 2],
    makePlan({ service: live, size: 2, network: 5490, delay: 24, segmentSeconds: 10, seconds: 30 }),
  ],
  [
    'live, 2500 kbit/s, too few for 1080p',
    [3.5, 0, 0.79, 3],
    makePlan({ service: live, segmentSeconds: 5, network: 2500, seconds: 25 }),
  ],
  [
    "live, the page's scripts on a slow network",
    [3.5, 0, 0.88, 2],
    makePlan({ service: live, quality: 'large', segmentSeconds: 2, network: 900, delay: 80, seconds: 20 }),
  ],
  ['live, 700 kbit/s', [3, 0, 0.83, 4], makePlan({ service: live, network: 700, seconds: 40 })],
  ['live, 1500 kbit/s', [3, 0, 0.93, 3], makePlan({ service: live, network: 1500, seconds: 40 })],
  [
    'live, 1000 kbit/s, short segments',
    [2, 0, 0.86, 2],
    makePlan({ service: live, segmentSeconds: 1, network: 1000, seconds: 40 }),
  ],
  [
    'live, 2000 kbit/s, long segments',
    [7.5, 0, 0.87, 4],
    makePlan({ service: live, segmentSeconds: 10, network: 2000 }),
  ],
  [
    'live, a network that wanders',
    [6, 0, 0.8, 8],
    makePlan({ service: live, network: { 0: 3000, 10: 1200, 20: 2500, 28: 700, 40: 6000 } }),
  ],
  [
    'live, 200 s back, 120 kbit/s',
    [1, 0, 0.98, 1],
    makePlan({
      service: { ...dvr, age: 2000 },
      flags: listedTimes,
      segmentSeconds: 2,
      actions: [{ time: 5, kind: 'seek', value: -200 }],
      network: { 0: 50_000, 30: 120 },
    }),
  ],
  [
    'live by manifest, a seek back on a slow network',
    [4.5, 1, 0.93, 6],
    makePlan({
      service: manifest,
      quality: 'hd720',
      segmentSeconds: 2,
      network: 1500,
      delay: 200,
      actions: [{ time: 20, kind: 'seek', value: -30 }],
    }),
  ],
  [
    'live, servers that are silent for a while',
    [0.5, 10.5, 0.95, 2],
    makePlan({
      service: { ...live, faults: [{ kind: 'silent', from: 12, to: 20, isFirstOnly: false }] },
      quality: 'large',
      segmentSeconds: 1,
      network: 30_000,
      seconds: 30,
    }),
  ],
  [
    'live, no network for 16 seconds: the quality stays',
    [1, 14, 0.98, 0],
    makePlan({
      service: dvr,
      network: { 0: 20_000, 8: 0, 24: 20_000 },
      delay: 140,
      segmentSeconds: 1,
      seconds: 30,
    }),
  ],
  [
    'live, no network for a while before the first picture',
    [28.5, 0, 0.89, 2],
    makePlan({ service: live, quality: 'large', network: { 0: 1500, 1: 0, 26: 1500 }, segmentSeconds: 5, seconds: 40 }),
  ],
  [
    'live, no network for 20 seconds, and then a server that answers late',
    [1.5, 20, 0.85, 7],
    makePlan({
      seed: 5008512,
      service: { ...live, age: 1777.3, faults: [{ kind: 'late', from: 46.2, to: 54.5, isFirstOnly: true }] },
      network: { 0: 5356, 32.3: 0, 52.02: 5356 },
      delay: 83,
      burst: 59,
      segmentSeconds: 1,
      smallest: 0.506,
      sizes,
      seconds: 70,
    }),
  ],
  [
    "live by manifest, a seek back while a lower quality's headers arrive",
    [5, 0, 1.09, 6],
    makePlan({
      seed: 6,
      service: { ...manifest, age: 243 },
      quality: 'hd720',
      network: { 0: 645, 27.5: 0, 36.5: 645 },
      segmentSeconds: 10,
      size: 0.8,
      smallest: 0.5,
      actions: [{ time: 36.3, kind: 'seek', value: -25 }],
      seconds: 80,
    }),
  ],
  [
    'live by manifest, several stops, and then a lost segment',
    [2.5, 7, 0.65, 4],
    makePlan({
      service: { ...manifest, lost: [405] },
      quality: 'hd720',
      network: { 0: 700, 4: 300 },
      segmentSeconds: 1,
      smallest: 1,
      seconds: 30,
    }),
  ],
  [
    'live by manifest, a seek back to before buffered segments of another quality',
    [2, 0, 0.94, 6],
    makePlan({
      service: { ...manifest, age: 1259 },
      network: { 0: 588, 9.3: 290, 31.5: 588 },
      delay: 50,
      segmentSeconds: 1,
      smallest: 0.96,
      actions: [{ time: 7.1, kind: 'seek', value: -30 }],
      seconds: 46,
    }),
  ],
  [
    'live by manifest, not begun yet',
    [6, 0, 0.98, 1],
    makePlan({ service: { ...manifest, age: 0 }, segmentSeconds: 5, seconds: 25 }),
  ],
  [
    'live by manifest, just fast enough',
    [5, 0, 0.98, 1],
    makePlan({ service: manifest, network: 4868, segmentSeconds: 5, seconds: 40 }),
  ],
  [
    'live, a drop, and then segments that are too small to be measured',
    [1, 0, 0.92, 4],
    makePlan({
      service: live,
      quality: 'large',
      network: { 0: 2400, 15: 175, 25: 2400 },
      size: 0.5,
      segmentSeconds: 1,
    }),
  ],
  [
    'live, segments that are much larger than declared',
    [3.5, 0, 0.91, 2],
    makePlan({ service: live, network: 3000, size: 2.5, segmentSeconds: 5, seconds: 30 }),
  ],
  [
    'live, a far server: each segment waits for its answer',
    [2, 0, 0.86, 5],
    makePlan({ service: live, network: 6000, delay: 350, segmentSeconds: 1, seconds: 40 }),
  ],
  [
    'live by manifest, a drop just after the start: the lower quality comes at once',
    [7.5, 0, 0.75, 1],
    makePlan({
      service: manifest,
      quality: 'large',
      network: { 0: 1000, 8: 300 },
      delay: 200,
      segmentSeconds: 5,
      seconds: 20,
    }),
  ],
  [
    'live by manifest, a far server and a drop',
    [5.5, 0, 0.83, 6],
    makePlan({ service: manifest, network: { 0: 5000, 15: 900, 35: 5000 }, delay: 300 }),
  ],
  [
    'live by manifest, longer segments than announced, and a seek on a slow network',
    [2, 0, 0.87, 6],
    makePlan({
      service: manifest,
      segmentSeconds: 1,
      surplus: 0.04,
      network: { 0: 3000, 32: 320 },
      actions: [{ time: 40, kind: 'seek', value: -60 }],
      seconds: 50,
    }),
  ],
  [
    'live by manifest, longer segments than announced: a seek back leaves no hole in which playback stops',
    [1, 0, 0.98, 0],
    makePlan({
      service: { ...manifest, age: 5 },
      segmentSeconds: 1,
      surplus: 0.04,
      network: 8000,
      actions: [{ time: 22.5, kind: 'seek', value: -60 }],
      seconds: 55,
    }),
  ],
  [
    'live by manifest, a seek back and then a drop: what is buffered stays',
    [6, 0, 1.14, 7],
    makePlan({
      service: manifest,
      network: { 0: 3000, 12: 600 },
      actions: [{ time: 10, kind: 'seek', value: -8 }],
      seconds: 40,
    }),
  ],
  [
    'live by manifest, a drop after a seek back: the buffered segments are used up for a better picture',
    [2, 1.5, 1.06, 6],
    makePlan({
      service: { ...manifest, age: 1674 },
      segmentSeconds: 2,
      network: { 0: 900, 28: 200, 46: 900 },
      delay: 27,
      actions: [{ time: 20, kind: 'seek', value: -31 }],
      seconds: 70,
    }),
  ],
  [
    'live, short segments of a far server',
    [2, 0, 0.93, 4],
    makePlan({ service: live, segmentSeconds: 1, network: 5000, delay: 250, seconds: 30 }),
  ],
  [
    'live, one late answer: the sound waits for its picture',
    [14, 2, 0.94, 1],
    makePlan({
      seed: 332061,
      service: { ...live, age: 1559.3, faults: [{ kind: 'late', from: 16, to: 27, isFirstOnly: true }] },
      network: 2355,
      delay: 100,
      segmentSeconds: 10,
      smallest: 0.6,
      seconds: 50,
    }),
  ],
  [
    'live, a seek back on a far server, and then a jump to the newest segment',
    [2.5, 2, 0.84, 4],
    makePlan({
      service: live,
      network: 1500,
      delay: 350,
      segmentSeconds: 1,
      actions: [{ time: 6, kind: 'seek', value: -5 }],
      seconds: 30,
    }),
  ],
  [
    'live, after a long drop: a replacement that is given up does not begin again at once',
    [4, 0.5, 0.88, 3],
    makePlan({
      seed: 100131,
      service: { ...live, age: 1468.36 },
      quality: 'large',
      network: { 0: 1532, 17.6: 175, 35.64: 1532 },
      delay: 28,
      segmentSeconds: 5,
      smallest: 0.98,
      sizes,
      seconds: 50,
    }),
  ],
  [
    'live by manifest, one late answer, and then a drop',
    [7, 0, 0.83, 2],
    makePlan({
      seed: 624133,
      service: { ...manifest, age: 1980, faults: [{ kind: 'late', from: 18, to: 21, isFirstOnly: true }] },
      network: { 0: 1911, 25: 784 },
      delay: 141,
      segmentSeconds: 10,
      smallest: 0.62,
      seconds: 50,
    }),
  ],
  [
    'live by manifest, a host that fails for a while, on the slowest network',
    [3.5, 11, 0.6, 3],
    makePlan({
      seed: 151064,
      service: { ...manifest, age: 6.01, faults: [{ kind: 'silent', from: 32.09, to: 38.62, isFirstOnly: true }] },
      quality: 'large',
      network: 369.5,
      delay: 36,
      smallest: 0.701,
      seconds: 60,
    }),
  ],
])('%s', async (_, [start, stopped, share, changes], plan) => {
  const verdict = await judgeVisit(script, plan);
  expect(verdict.broken).toEqual([]);
  expect(verdict.start).toBeLessThanOrEqual(start);
  expect(verdict.stopped).toBeLessThanOrEqual(stopped);
  expect(verdict.share).toBeGreaterThanOrEqual(share);
  expect(verdict.changes).toBeLessThanOrEqual(changes);
});

test('live by manifest, all further segments are lost: the app gets an error within 8 seconds', async () => {
  const lost = Array.from({ length: 60 }, (_, i) => 105 + i);
  const { errors, looks } = await playVisit(script, makePlan({ service: { ...manifest, lost } }));
  const stop = looks.find(({ isMoving, time }) => !isMoving && time > 5)!;
  expect(errors[0]?.code).toBe('net.retryexhausted');
  expect(errors[0]!.time - stop.time).toBeLessThan(8);
});
