import { pictureFormats, type SimulatedMedia, soundFormat } from './media';
import type { VisitPlan, VisitReport } from './visit';

/** Seconds between the moments at which the best player may finish a segment. */
const STEP = 0.1;
/** Each look at a visit stands for this many seconds. */
const LOOK_SECONDS = 0.1;

/** A segment as it was played. Times are seconds of the visit. */
export interface PlayedSegment {
  n: number;
  /** When it had to be there. */
  deadline: number;
  /** It couldn't be requested before this time: it wasn't made yet, or the viewer hadn't sought there. */
  earliest: number;
  /** For how many seconds it was played. */
  seconds: number;
  /** The mean height of its picture. */
  height: number;
  /** How much of it had to arrive. */
  part: number;
}

/**
 * Lists the segments that a visit has played, in their order. What is buffered at its end counts, too: a player doesn't
 * know when the viewer leaves.
 */
export function listPlayedSegments({ looks, nextLooks }: VisitReport, plan: VisitPlan): PlayedSegment[] {
  const { segmentSeconds } = plan.media;
  const { age, kind } = plan.service;
  const played: PlayedSegment[] = [];
  const end = looks.at(-1)!.time;
  const seen = looks.filter(({ isMoving, time }) => isMoving && time < end);
  for (const look of [...seen, ...nextLooks.map((next) => ({ ...next, time: end }))]) {
    if (!look.height) continue;
    const last = played[played.length - 1];
    const n = look.segment;
    const seconds = LOOK_SECONDS;
    if (last?.n === n) {
      last.height = (last.height * last.seconds + look.height * seconds) / (last.seconds + seconds);
      last.seconds += seconds;
      // A recorded segment is played while it arrives.
      if (kind === 'recorded') last.deadline = look.time;
      continue;
    }
    const madeTime = kind === 'recorded' ? 0 : (n + 1) * segmentSeconds - age;
    const seeks = plan.actions.filter(({ kind: action, time }) => action === 'seek' && time <= look.time);
    const earliest = Math.max(0, madeTime, ...seeks.map(({ time }) => time));
    played.push({ n, deadline: look.time, earliest, seconds, height: look.height, part: 1 });
  }
  // At the end of the visit, a recorded segment may still be arriving.
  const last = played[played.length - 1];
  if (last && kind === 'recorded') last.part = Math.min(1, last.seconds / segmentSeconds);
  return played;
}

/** What a player has of the network and the service. */
export interface Line {
  /** Seconds until an answer begins. */
  delay: number;
  /** Bytes per second that the network carries beside the page's scripts. */
  getByteRate(time: number): number;
  /** Whether any server answers a request that is sent at this time. */
  isServed(time: number): boolean;
}

/**
 * Returns the mean height that a player could have reached if it had known the network in advance: it shows the same
 * segments at the same times.
 */
export function findBestHeight(
  played: readonly PlayedSegment[],
  media: SimulatedMedia,
  presetHeight: number,
  { delay, getByteRate, isServed }: Line,
): number {
  const formats = pictureFormats.filter(({ height }) => height <= presetHeight);
  const end = Math.max(0, ...played.map(({ deadline }) => deadline));
  const carried = [0];
  for (let i = 1; i <= end / STEP + 1; i++) carried.push(carried[i - 1]! + getByteRate(i * STEP) * STEP);
  const served = carried.map((_, i) => isServed(i * STEP));
  /** The best sum of heights if the segments so far have arrived by this step. */
  let best = new Float64Array(carried.length);
  for (const segment of played) {
    const next = new Float64Array(carried.length).fill(Number.NEGATIVE_INFINITY);
    const deadline = Math.min(carried.length - 1, Math.ceil(segment.deadline / STEP));
    const first = Math.max(0, Math.floor(segment.earliest / STEP));
    for (const format of formats) {
      const bytes = segment.part * (media.getBytes(soundFormat, segment.n) + media.getBytes(format, segment.n));
      const value = format.height * segment.seconds;
      let arrival = first;
      const wait = Math.round(delay / STEP);
      for (let i = first; i + wait <= deadline; i++) {
        while (arrival <= deadline && carried[arrival]! - carried[i + wait]! < bytes) arrival++;
        if (arrival > deadline) break;
        if (!served[i]) continue;
        next[arrival] = Math.max(next[arrival]!, best[i]! + value);
      }
    }
    for (let i = 1; i < next.length; i++) next[i] = Math.max(next[i]!, next[i - 1]!);
    // If even the lowest format comes too late, that is because of the steps' length.
    if (next[deadline] === Number.NEGATIVE_INFINITY) {
      next.fill(best[deadline]! + formats[0]!.height * segment.seconds, deadline);
    }
    best = next;
  }
  const seconds = played.reduce((sum, segment) => sum + segment.seconds, 0);
  return best[best.length - 1]! / seconds;
}
