/*
 * Derives a whole visit from one seed: the network, the media, the service and what the viewer
 * does. One `Dice` goes through all the helpers, so adding, removing or reordering a draw changes
 * the visits of existing seeds. The media is made before the service, which needs its segment
 * length, and is completed after the plan that already holds it.
 */
import { segmentSizes } from '../service/ladders/made-file';
import { Dice } from './dice';
import type { MediaSettings } from './media';
import type { NetworkSettings, Speed } from './network';
import type { Fault, ServiceSettings, VideoKind } from './service';
import type { Action, VisitPlan } from './visit';

/** Seconds of each visit. */
const SECONDS = 100;
const LOWEST_KBPS = 350;
const HIGHEST_KBPS = 50_000;

/** With these experiments, the player knows the times of segments that it hasn't fetched. */
export const listedTimes = 'html5_manifestless_interpolate=true&html5_shrink_live_timestamps=true';

/** Makes a random visit. Equal seeds make equal visits. */
export function makeRandomPlan(seed: number): VisitPlan {
  const dice = new Dice(seed);
  const kind = dice.pick<VideoKind>(['recorded', 'recorded', 'recorded', 'live', 'dvr', 'manifest']);
  const media = makeMedia(dice, kind);
  const isDisturbed = dice.chance(0.3);
  const plan: VisitPlan = {
    seed,
    quality: dice.pick(['hd1080', 'hd1080', 'hd720', 'large']),
    seconds: SECONDS,
    network: makeNetwork(dice),
    media,
    service: makeService(dice, kind, media, isDisturbed),
    actions: dice.chance(0.3) ? makeActions(dice, kind) : [],
    ...(kind === 'dvr' && dice.chance(0.7) && { flags: listedTimes }),
    ...(dice.chance(0.3) && { remembered: dice.spread(LOWEST_KBPS, HIGHEST_KBPS) }),
  };
  // `plan.media` is this same object, so the plan sees both late changes. With 5 s segments, 0.04
  // s more means 126 picture frames instead of 125, while segments still start 5 s apart.
  if (kind !== 'recorded' && dice.chance(0.2)) media.surplus = 0.04;
  // With this list, `getBytes` ignores `smallest` and the media's seed.
  if (dice.chance(0.5)) media.sizes = segmentSizes;
  return plan;
}

function makeNetwork(dice: Dice): NetworkSettings {
  const kbps = dice.spread(LOWEST_KBPS, HIGHEST_KBPS);
  // Entries listed twice come up more often. Only the picked function runs and draws.
  return {
    speeds: dice.pick([steady, steady, dropping, dropping, wandering, away])(dice, kbps),
    delay: Math.round(dice.spread(20, 400)),
    burst: dice.chance(0.3) ? dice.between(20, 200) : 0,
  };
}

const steady = (_: Dice, kbps: number): Speed[] => [{ from: 0, kbps }];

/** The network gets slower for a while, mostly in the middle of the visit. */
function dropping(dice: Dice, kbps: number): Speed[] {
  const from = dice.between(5, 40);
  // Half the lowest speed is the floor: 350 / 50 would be 7, but becomes 175.
  const lower = Math.max(LOWEST_KBPS / 2, kbps / dice.spread(2, 50));
  return [
    { from: 0, kbps },
    { from, kbps: lower },
    { from: from + dice.between(3, 30), kbps },
  ];
}

function wandering(dice: Dice, kbps: number): Speed[] {
  const speeds: Speed[] = [];
  // Starting at 0 and ascending matters: `getByteRate` reads the first entry, then takes the last
  // one already reached.
  for (let from = 0; from < SECONDS; from += dice.between(2, 15)) {
    speeds.push({ from, kbps: Math.min(HIGHEST_KBPS, Math.max(LOWEST_KBPS, kbps * dice.spread(1 / 3, 3))) });
  }
  return speeds;
}

/** The device has no network for some seconds. */
function away(dice: Dice, kbps: number): Speed[] {
  const from = dice.between(5, 50);
  return [
    { from: 0, kbps },
    { from, kbps: 0 },
    { from: from + dice.between(2, 20), kbps },
  ];
}

function makeMedia(dice: Dice, kind: VideoKind): MediaSettings {
  return {
    segmentSeconds: kind === 'recorded' ? dice.pick([2, 4, 5, 5, 10]) : dice.pick([1, 2, 4, 5, 5, 10]),
    size: dice.chance(0.3) ? dice.spread(0.3, 2.5) : 1,
    smallest: dice.between(0.5, 1),
    seed: Math.floor(dice.between(0, 1e6)),
  };
}

function makeService(dice: Dice, kind: VideoKind, media: MediaSettings, isDisturbed: boolean): ServiceSettings {
  const isYoung = dice.chance(0.15);
  const age = isYoung ? dice.between(0, 30) : dice.between(200, 2000);
  const from = dice.between(0, 60);
  // Drawn even for an undisturbed visit, so that `isDisturbed` doesn't shift the later draws.
  const fault: Fault = {
    kind: dice.pick<Fault['kind']>(['refusing', 'silent', 'late']),
    from,
    to: from + dice.between(1, 15),
    isFirstOnly: dice.chance(0.5),
  };
  // The segment being made as the visit begins: age 1000 with 5 s segments gives 200. A draw of
  // -2.5 then loses segment 197.
  const next = Math.floor(age / media.segmentSeconds);
  const isAnyLost = kind !== 'recorded' && dice.chance(0.15);
  return {
    kind,
    length: dice.chance(0.2) ? Math.round(dice.between(20, 90)) : 300,
    age,
    // A stream without its first segment has just begun later.
    lost: isAnyLost ? [Math.max(1, next + Math.floor(dice.between(-3, 10)))] : [],
    faults: isDisturbed ? [fault] : [],
  };
}

function makeActions(dice: Dice, kind: VideoKind): Action[] {
  const time = dice.between(5, 70);
  // At most 90, so a paused visit plays again before its 100 seconds are over.
  const end = time + dice.between(1, 20);
  return dice.pick<Action[]>([
    [
      { time, kind: 'pause' },
      { time: end, kind: 'play' },
    ],
    [{ time, kind: 'seek', value: kind === 'live' ? -5 : dice.between(-60, 30) }],
    // A live stream can't be played faster than it is made.
    kind === 'recorded' ? [{ time, kind: 'rate', value: 2 }] : [],
  ]);
}
