/*
 * Lists visits to live streams that go through one difficulty or several: drops, outages, lost
 * segments, failing servers, pauses and seeks. Each entry joins a description with the limits for
 * its result and the changes that set it apart from the plan `makePlan` builds by default. What an
 * entry leaves out therefore comes from there: 1080p, 60 seconds, segments of 4 seconds, a delay
 * of 40 and seed 1. The limits belong to exactly these numbers, so a change to a default also
 * touches the entries that do not name the value.
 */
import { segmentSizes as sizes } from '../../service/ladders/made-file';
import { listedTimes } from '../random-plan';
import { type FixedVisit, pause, seek } from './fixed-visit';

/**
 * `as const` keeps the type of `kind` at the literal 'live' instead of widening it to string. Many
 * entries share this object, so an entry that needs more spreads it into a new one, as in `{
 * ...live, age: 2 }`, and leaves the others as they are. `makePlan` spreads the service over its
 * own defaults: `kind` replaces 'recorded', while `age` stays 400 and `lost` and `faults` stay
 * empty unless they are named here.
 */
const live = { kind: 'live' } as const;
/** A live stream that can be wound back. */
const dvr = { kind: 'dvr' } as const;

/**
 * The keys of `network` are seconds of the visit, and its values hold until the next key: `{ 0:
 * 20_000, 8: 0, 24: 20_000 }` stops the network for 16 seconds. That entry allows 14 seconds of
 * standstill and no change of quality. Write the keys in ascending order, but mind that JavaScript
 * lists whole numbers before fractions and `makePlan` does not sort: `{ 0: 1, 12.5: 2, 20: 3 }`
 * would yield 0, 20, 12.5. The numbers in `lost` lie near `age / segmentSeconds`, such as 96
 * beside 400 / 4 = 100, so these three values have to change together.
 */
export const liveStreams: readonly FixedVisit[] = [
  ['live, a deep drop', [1, 0, 0.93, 4], { service: live, network: { 0: 50_000, 12: 300, 27: 50_000 } }],
  [
    'live, the next drop while a better picture replaces the buffered one',
    [1, 0, 0.82, 6],
    { service: live, network: { 0: 50_000, 12: 700, 45: 8000, 47: 300, 62: 8000 }, seconds: 75 },
  ],
  [
    'live, a better picture for segments that arrive again after a jump to the newest media',
    [1, 0, 0.98, 4],
    {
      service: live,
      segmentSeconds: 2,
      network: { 0: 50_000, 12: 300, 25.5: 50_000 },
      actions: pause(25, 25.5),
      seconds: 80,
    },
  ],
  [
    'live, a lost segment among lower ones',
    [1, 0, 0.89, 4],
    {
      service: { ...dvr, lost: [105] },
      flags: listedTimes,
      surplus: 0.04,
      network: { 0: 50_000, 12: 300, 27: 50_000 },
      seconds: 80,
    },
  ],
  [
    'live, a lost segment while the servers answer late',
    [3, 13, 0.83, 1],
    {
      service: { ...dvr, lost: [202], faults: [{ kind: 'late', from: 9, to: 26, isFirstOnly: false }] },
      flags: listedTimes,
      quality: 'large',
      segmentSeconds: 2,
      network: 970,
      seconds: 34,
    },
  ],
  [
    'live, a lost segment, a pause, and then silent servers: playback goes on behind it',
    [2, 4.2, 0.98, 0],
    {
      service: { ...dvr, age: 1368, lost: [136], faults: [{ kind: 'silent', from: 47, to: 53, isFirstOnly: false }] },
      flags: listedTimes,
      quality: 'hd720',
      segmentSeconds: 10,
      network: 20_000,
      delay: 147,
      actions: pause(21.6, 38.1),
      seconds: 65,
    },
  ],
  [
    'live in 720p, a deep drop',
    [1.5, 0, 0.89, 5],
    { service: dvr, quality: 'hd720', network: { 0: 15_000, 12: 300, 27: 15_000 } },
  ],
  ['live, just begun', [4.5, 0, 0.98, 1], { service: { ...live, age: 2 }, delay: 70, seconds: 20 }],
  ['live, a lost segment at the start', [3.5, 0, 0.98, 3], { service: { ...live, lost: [96] }, seconds: 20 }],
  [
    'live, a pause before the first picture',
    [3.5, 0, 0.91, 3],
    {
      service: live,
      network: 1200,
      actions: pause(1, 1.5),
      seconds: 30,
    },
  ],
  [
    'live, the viewer chooses a quality before the first picture',
    [5, 0, 0.9, 2],
    {
      service: dvr,
      flags: listedTimes,
      network: 2000,
      actions: [{ time: 1.5, kind: 'quality', value: 480 }],
      seconds: 20,
    },
  ],
  ['live, twice as large as declared', [7, 0, 0.94, 2], { service: live, size: 2, network: 5000, seconds: 50 }],
  [
    'live, twice as large as declared, long segments',
    [5.8, 0, 0.92, 2],
    { service: live, size: 2, network: 5490, delay: 24, segmentSeconds: 10, seconds: 30 },
  ],
  [
    'live, 2500 kbit/s, too few for 1080p',
    [3.5, 0, 0.79, 3],
    { service: live, segmentSeconds: 5, network: 2500, seconds: 25 },
  ],
  [
    "live, the page's scripts on a slow network",
    [3.5, 0, 0.88, 2],
    { service: live, quality: 'large', segmentSeconds: 2, network: 900, delay: 80, seconds: 20 },
  ],
  ['live, 700 kbit/s', [3, 0, 0.83, 4], { service: live, network: 700, seconds: 40 }],
  ['live, 1500 kbit/s', [3, 0, 0.93, 3], { service: live, network: 1500, seconds: 40 }],
  [
    'live, 1000 kbit/s, short segments',
    [2, 0, 0.86, 2],
    { service: live, segmentSeconds: 1, network: 1000, seconds: 40 },
  ],
  ['live, 2000 kbit/s, long segments', [7.5, 0, 0.87, 4], { service: live, segmentSeconds: 10, network: 2000 }],
  [
    'live, a network that wanders',
    [6, 0, 0.8, 8],
    { service: live, network: { 0: 3000, 10: 1200, 20: 2500, 28: 700, 40: 6000 } },
  ],
  [
    'live, 200 s back, 120 kbit/s',
    [1, 0, 0.98, 1],
    {
      service: { ...dvr, age: 2000 },
      flags: listedTimes,
      segmentSeconds: 2,
      actions: seek(5, -200),
      network: { 0: 50_000, 30: 120 },
    },
  ],
  [
    'live, servers that are silent for a while',
    [0.5, 10.5, 0.95, 2],
    {
      service: { ...live, faults: [{ kind: 'silent', from: 12, to: 20, isFirstOnly: false }] },
      quality: 'large',
      segmentSeconds: 1,
      network: 30_000,
      seconds: 30,
    },
  ],
  [
    'live, no network for 16 seconds: the quality stays',
    [1, 14, 0.98, 0],
    {
      service: dvr,
      network: { 0: 20_000, 8: 0, 24: 20_000 },
      delay: 140,
      segmentSeconds: 1,
      seconds: 30,
    },
  ],
  [
    'live, no network for a while before the first picture',
    [28.5, 0, 0.89, 2],
    { service: live, quality: 'large', network: { 0: 1500, 1: 0, 26: 1500 }, segmentSeconds: 5, seconds: 40 },
  ],
  [
    'live, no network for 20 seconds, and then a server that answers late',
    [1.5, 20, 0.85, 7],
    {
      seed: 5008512,
      service: { ...live, age: 1777.3, faults: [{ kind: 'late', from: 46.2, to: 54.5, isFirstOnly: true }] },
      network: { 0: 5356, 32.3: 0, 52.02: 5356 },
      delay: 83,
      burst: 59,
      segmentSeconds: 1,
      smallest: 0.506,
      sizes,
      seconds: 70,
    },
  ],
  [
    'live, a drop, and then segments that are too small to be measured',
    [1, 0, 0.92, 4],
    {
      service: live,
      quality: 'large',
      network: { 0: 2400, 15: 175, 25: 2400 },
      size: 0.5,
      segmentSeconds: 1,
    },
  ],
  [
    'live, segments that are much larger than declared',
    [3.5, 0, 0.91, 2],
    { service: live, network: 3000, size: 2.5, segmentSeconds: 5, seconds: 30 },
  ],
  [
    'live, a far server: each segment waits for its answer',
    [2, 0, 0.86, 5],
    { service: live, network: 6000, delay: 350, segmentSeconds: 1, seconds: 40 },
  ],
  [
    'live, short segments of a far server',
    [2, 0, 0.93, 4],
    { service: live, segmentSeconds: 1, network: 5000, delay: 250, seconds: 30 },
  ],
  [
    'live, one late answer: the sound waits for its picture',
    [14, 2, 0.94, 1],
    {
      seed: 332061,
      service: { ...live, age: 1559.3, faults: [{ kind: 'late', from: 16, to: 27, isFirstOnly: true }] },
      network: 2355,
      delay: 100,
      segmentSeconds: 10,
      smallest: 0.6,
      seconds: 50,
    },
  ],
  [
    'live, a seek back on a far server, and then a jump to the newest segment',
    [2.5, 2, 0.84, 4],
    {
      service: live,
      network: 1500,
      delay: 350,
      segmentSeconds: 1,
      actions: seek(6, -5),
      seconds: 30,
    },
  ],
  [
    'live, after a long drop: a replacement that is given up does not begin again at once',
    [4, 0.5, 0.88, 3],
    {
      seed: 100131,
      service: { ...live, age: 1468.36 },
      quality: 'large',
      network: { 0: 1532, 17.6: 175, 35.64: 1532 },
      delay: 28,
      segmentSeconds: 5,
      smallest: 0.98,
      sizes,
      seconds: 50,
    },
  ],
  [
    'live, 674 kbit/s: the lower first picture is the one that belongs to the sound',
    [3, 0, 0.8, 1],
    { quality: 'hd720', service: { ...dvr, age: 967.15 }, network: 674, delay: 118, seconds: 12 },
  ],
  [
    'live, the network goes away while little is buffered',
    [3.6, 1.5, 0.96, 4],
    {
      seed: 638410,
      service: { ...live, age: 1361.15, faults: [{ kind: 'refusing', from: 34.5, to: 35.8, isFirstOnly: true }] },
      network: { 0: 1485, 28.8: 0 },
      delay: 186,
      segmentSeconds: 5,
      smallest: 0.63,
      seconds: 40,
    },
  ],
  [
    'live, a lost segment in a stream that has just begun: the quality follows at once',
    [1.7, 0.5, 0.88, 3],
    {
      quality: 'hd720',
      service: { ...dvr, age: 10.21, lost: [3] },
      network: 645,
      delay: 22,
      segmentSeconds: 2,
      seconds: 20,
    },
  ],
  [
    'live, a far server, and answers that arrive in bursts',
    [2.8, 0.8, 0.83, 4],
    {
      seed: 686005,
      service: { ...live, age: 1832.38, lost: [915] },
      network: 575,
      delay: 305,
      burst: 100,
      segmentSeconds: 2,
      sizes,
      seconds: 30,
    },
  ],
  [
    'live, a fast network to a very far server: a lower quality would not come sooner',
    [1.2, 0, 0.99, 0],
    { quality: 'hd720', service: dvr, network: 37_000, delay: 399, segmentSeconds: 1, seconds: 15 },
  ],
];
