import { at, listDrops, type Rule } from './judged-visit';
import { soundFormat } from './media';
import type { Action } from './visit';

const fewRepeats: Rule = {
  name: 'No segment is requested more than three times',
  find(visit) {
    if (visit.plan.service.faults.length || visit.plan.service.lost.length) return [];
    const times = new Map<string, number[]>();
    // A network that is away for a while answers nothing.
    for (const { time, url } of visit.requests.filter(({ bytes }) => bytes > 0)) {
      const { searchParams } = url;
      const isPicture = searchParams.get('itag') !== String(soundFormat.itag);
      const number = searchParams.get('sq');
      // A range names other media in each format.
      const place = number ?? (searchParams.has('range') && `${searchParams.get('itag')}:${searchParams.get('range')}`);
      // If the first server was too slow, a segment also shows whether it works again.
      const key = `${isPicture ? 'picture' : 'sound'} ${place} of ${url.host}`;
      if (place) times.set(key, [...(times.get(key) ?? []), time / 1000]);
    }
    // If the network has become slower since the segment before, it is needed in yet another format. A seek drops it. After
    // a pause, streams that can't be wound back go on with their newest media.
    const { actions, media, service } = visit.plan;
    const isSeek = ({ kind }: Action) => kind === 'seek' || (kind === 'play' && service.kind === 'live');
    const seeks = actions.filter(isSeek).map(({ time }) => time);
    const countReasons = (from: number, to: number) =>
      [...listDrops(visit.plan), ...seeks].filter((time) => from - media.segmentSeconds < time && time < to).length;
    return [...times]
      .filter(([, all]) => all.length > 3 + countReasons(all[0]!, all.at(-1)!))
      .map(([key, all]) => `${key}: requested ${all.length} times`);
  },
};

/** A stream that has just begun is asked for one segment after the other, until one is there. */
const MAX_REQUESTS_PER_SECOND = 20;
/** For so long after an outage, the segments that were made meanwhile are fetched as fast as the network allows. */
const CATCH_UP_SECONDS = 2;

const fewRequests: Rule = {
  name: 'The requests per second have a limit',
  find({ plan, requests }) {
    const { speeds } = plan.network;
    const returns = speeds.filter((_, i) => speeds[i - 1]?.kbps === 0).map(({ from }) => 1000 * from);
    const isCatchingUp = (time: number) => returns.some((from) => from < time && time < from + 1000 * CATCH_UP_SECONDS);
    const crowd = requests.findIndex(({ time }, i) => {
      const before = requests[i - MAX_REQUESTS_PER_SECOND];
      return before && time - before.time < 1000 && !isCatchingUp(time);
    });
    return crowd < 0 ? [] : [at(requests[crowd]!.time / 1000, `more than ${MAX_REQUESTS_PER_SECOND} requests`)];
  },
};

/** The share of all bytes that may arrive in vain. */
const MOST_IN_VAIN = 0.3;

const littleInVain: Rule = {
  name: 'Little is fetched in vain',
  find({ plan, preset, requests }) {
    const countBytes = (some: typeof requests) => some.reduce((sum, { bytes }) => sum + bytes, 0);
    // If the network goes away, what has arrived is kept. The last answers are cancelled when the viewer leaves.
    const ends = [plan.seconds, ...plan.network.speeds.filter(({ kbps }) => !kbps).map(({ from }) => from)];
    const isLost = ({ endTime, isCancelled, time }: (typeof requests)[number]) =>
      isCancelled && !ends.some((end) => time <= 1000 * end && 1000 * end <= endTime);
    const lost = countBytes(requests.filter(isLost));
    // After a drop or a seek, the segment that was arriving may come too late. On a slow network, that is much.
    const { segmentSeconds, size } = plan.media;
    const reasons = 1 + listDrops(plan).length + plan.actions.length;
    const isDue = lost < reasons * segmentSeconds * size * 125 * preset.kbps;
    const share = lost / countBytes(requests);
    return share > MOST_IN_VAIN && !isDue ? [`${Math.round(100 * share)}% of all bytes`] : [];
  },
};

/** What the service may expect of the player. */
export const serviceRules: readonly Rule[] = [fewRepeats, fewRequests, littleInVain];
