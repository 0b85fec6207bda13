/*
 * Lists visits to live streams of the kind 'manifest', most of which combine a seek back with a
 * slow network, a drop or a lost segment. What matters in them is the order of events, so the
 * times of `actions`, `network` and `faults`, all in seconds of the visit, have to be changed
 * together. In one entry the network is gone from 27.5 to 36.5 and the seek comes at 36.3, just
 * before it returns. Some limits ask for a share above 1. `judgeVisit` divides the mean height of
 * the played segments by the result of `findBestHeight`, so 2.3 demands a mean of more than twice
 * that height.
 */
import { makePlan } from '../make-plan';
import type { FixedVisit } from './fixed-visit';

/**
 * Entries spread this object to add `age`, `lost` or `faults`, and the shared one stays unchanged.
 * An age of 0 survives in `makePlan`, because a spread replaces the default 400 with whatever
 * value is present; the stream that has not begun yet relies on this. Speeds are compared with the
 * one just before them when `listDrops` looks for drops: of `{ 0: 1400, 22: 870, 35: 1000, 63: 350
 * }` it returns 22 and 63, since 870 is below 0.75 * 1400 = 1050 and 350 is below 0.75 * 1000 =
 * 750.
 */
const manifest = { kind: 'manifest' } as const;

/** Live streams whose segments a manifest lists. */
export const manifestStreams: readonly FixedVisit[] = [
  [
    'live by manifest, a seek back on a slow network: what is buffered is not fetched again',
    [4.5, 1, 1.16, 8],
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
    [5.5, 0, 0.83, 5],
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
    'live by manifest, longer segments than announced: after a seek back and a drop, the picture fits the sound',
    [2, 0, 1, 8],
    makePlan({
      service: { ...manifest, age: 25.67 },
      segmentSeconds: 1,
      surplus: 0.04,
      network: { 0: 1400, 22: 870, 35: 1000, 63: 350 },
      delay: 72,
      actions: [{ time: 33.67, kind: 'seek', value: -33 }],
      seconds: 70,
    }),
  ],
  [
    'live by manifest, longer segments than announced: a seek back over a lost one, and a drop',
    [1, 0, 1.19, 1],
    makePlan({
      quality: 'large',
      service: { ...manifest, age: 16, lost: [19] },
      segmentSeconds: 1,
      surplus: 0.04,
      network: { 0: 10_700, 50: 300 },
      delay: 69,
      actions: [{ time: 45, kind: 'seek', value: -39 }],
      seconds: 92,
    }),
  ],
  [
    'live by manifest, a seek back and a drop, while all listed segments are buffered: these stay',
    [1, 0, 2.3, 2],
    makePlan({
      service: { ...manifest, age: 400.5 },
      segmentSeconds: 5,
      network: { 0: 50_000, 16.5: 700 },
      actions: [{ time: 16.5, kind: 'seek', value: -20 }],
      seconds: 32,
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
    [2, 1.5, 1.06, 7],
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
];
