import { type QualityName, qualityHeights } from '../src/media/quality-names';
import { at, type JudgedVisit, listDrops, type Rule } from './judged-visit';
import { pictureFormats, type SimulatedFormat, SimulatedMedia, soundFormat } from './media';
import { serviceRules } from './service-rules';
import type { Look, VisitPlan, VisitReport } from './visit';

type ToldQuality = VisitReport['told'][number];

const LOWEST = pictureFormats[0]!;
/** Viewers don't notice shorter stops. This is between two looks, so that rounding doesn't decide about one of 0.2 s. */
const STOP_SECONDS = 0.25;

/** Bytes per second of the format's largest segments, with the sound. */
const getNeededRate = ({ plan }: JudgedVisit, format: SimulatedFormat) =>
  125 * format.kbps * plan.media.size + 125 * soundFormat.kbps;

/** How many times faster than normal the viewer plays the video at this second. */
const getSpeed = ({ plan }: JudgedVisit, second: number) =>
  plan.actions.find(({ kind, time }) => kind === 'rate' && time <= second)?.value ?? 1;

/** Whether the network carries media of this rate at each moment between the two seconds. */
function isCarried(visit: JudgedVisit, byteRate: number, from: number, to: number): boolean {
  for (let time = Math.max(0, from); time <= to; time += 0.5) {
    if (visit.getByteRate(time) < getSpeed(visit, time) * byteRate) return false;
  }
  return true;
}

/** Whether the service fails between the two seconds. A lost segment may be met at any time. */
const hasFault = ({ plan }: JudgedVisit, from: number, to: number) =>
  plan.service.lost.length > 0 || plan.service.faults.some((fault) => fault.from < to && fault.to > from);

export interface Stop {
  from: number;
  to: number;
}

/** Lists when playback stood still although the viewer wanted to watch. Stops that begin with a seek are marked. */
function listStandstills({ looks, plan }: Pick<JudgedVisit, 'looks' | 'plan'>): (Stop & { isSought: boolean })[] {
  const stops: (Stop & { isSought: boolean })[] = [];
  const end = looks.at(-1)!.time;
  const isSought = (from: number) => plan.actions.some(({ time }) => time <= from && from < time + 0.3);
  let from = Number.NaN;
  let hasBegun = false;
  for (const { isMoving, isPaused, time } of looks) {
    hasBegun ||= isMoving;
    const isStanding = hasBegun && !isMoving && !isPaused;
    if (isStanding && Number.isNaN(from)) from = time;
    if (isStanding && time < end) continue;
    if (from < time) stops.push({ from, to: time, isSought: isSought(from) });
    from = Number.NaN;
  }
  return stops;
}

/** Lists the stops that viewers notice, except for the wait after a seek. */
export const listStops = (visit: Pick<JudgedVisit, 'looks' | 'plan'>): Stop[] =>
  listStandstills(visit).filter(({ from, to, isSought }) => to - from > STOP_SECONDS && !isSought);

/** When the player can know that a live stream which has just begun has its first segment. */
function getFirstMadeTime({ media: { segmentSeconds }, service: { age, kind } }: VisitPlan): number {
  const madeTime = kind === 'recorded' ? 0 : Math.max(0, segmentSeconds - age);
  // The manifest is fetched again after the length of a segment. A server that has none yet is asked again after 2 s.
  return madeTime && madeTime + Math.max(segmentSeconds, 2);
}

const quickStart: Rule = {
  name: 'The first picture comes as soon as the network allows',
  find(visit) {
    const { looks, plan } = visit;
    const first = looks.find(({ isMoving }) => isMoving);
    const end = first?.time ?? plan.seconds;
    if (hasFault(visit, 0, end)) return [];
    const format = pictureFormats.find(({ height }) => height === first?.height) ?? LOWEST;
    const seconds =
      plan.service.kind === 'recorded' ? Math.min(4, plan.media.segmentSeconds) : plan.media.segmentSeconds;
    let bytes = getNeededRate(visit, format) * seconds;
    const { delay, burst, speeds } = plan.network;
    // If there was no network for a while, the player tests the other server with a segment of a live stream's sound.
    const wasAway = speeds.some(({ from, kbps }) => !kbps && from < end);
    if (wasAway && plan.service.kind !== 'recorded') bytes += 125 * soundFormat.kbps * seconds;
    // If the network has become far slower meanwhile, the player had to begin again with a lower format.
    const drops = listDrops(plan).filter((drop) => drop < end);
    // After a pause or a seek, the picture is another one.
    const actions = plan.actions.map(({ time: acted }) => acted).filter((acted) => acted < end);
    let time = Math.max(getFirstMadeTime(plan), ...drops, ...actions);
    while (bytes > 0 && time < plan.seconds) {
      bytes -= visit.getByteRate(time) / 10;
      time += 0.1;
    }
    // The headers and the media come in answers of their own. Each may wait for a burst, and shows the speed of the
    // network only after another one. A manifest comes from a host of its own: that takes one more connection, and one
    // more answer.
    const [trips, answers] = plan.service.kind === 'manifest' ? [8, 3] : [6, 2];
    // If the network only just carries the lowest format, playback would soon stop again without a reserve.
    const isScarce = !isCarried(visit, 1.5 * getNeededRate(visit, LOWEST), end, end);
    const due = time + (isScarce ? 2 : 1) + (trips * delay + 2 * answers * burst) / 1000;
    // The visit is looked at every tenth of a second.
    return end - 0.1 > due ? [at(end, `first picture in ${format.height}p, due at ${due.toFixed(1)}`)] : [];
  },
};

/** The share of the time in which media arrives. In the rest, the request for the next live segment waits for its answer. */
const getArrivingShare = ({ media, network, service }: VisitPlan) =>
  service.kind === 'recorded' ? 1 : Math.max(0, 1 - (2 * network.delay) / 1000 / media.segmentSeconds);

/**
 * Whether a stop of a live stream is no fault of the player: the next segment has just been made, the viewer has sought to
 * the end of a segment, or playback has jumped to the newest media.
 */
function isLiveWait({ looks, plan }: JudgedVisit, from: number): boolean {
  const { media, service } = plan;
  if (service.kind === 'recorded') return false;
  const i = looks.findIndex(({ time }) => time >= from);
  const [last, look] = [looks[i - 1]!, looks[i]!];
  const missing = last.segment + 1 + Math.floor(look.ahead / media.segmentSeconds);
  const nextMade = (missing + 1) * media.segmentSeconds - service.age;
  const seek = plan.actions.find(({ kind, time }) => kind === 'seek' && time < from);
  const sought = seek && looks.find(({ time, isMoving }) => isMoving && time > seek.time);
  if (sought?.segment === last.segment) return true;
  return (service.kind === 'live' && look.position > last.position + 1) || nextMade > from - 2 * media.segmentSeconds;
}

/**
 * How many seconds of media a player can gain between these two seconds if its picture is as good as the network allows.
 * The preset quality plays whenever the network carries it. Lower ones leave about a quarter of the network.
 */
function getGain({ getByteRate, looks, plan, preset }: JudgedVisit, from: number, to: number): number {
  const media = new SimulatedMedia(plan.media);
  return looks
    .filter(({ time }) => from <= time && time < to)
    .reduce((sum, { segment, time }) => {
      const bytes = media.getBytes(preset, segment) + media.getBytes(soundFormat, segment);
      const spare = (getByteRate(time) * plan.media.segmentSeconds) / bytes - 1;
      return sum + 0.1 * (spare < 0 ? 0.25 : Math.min(0.25, spare));
    }, 0);
}

/**
 * Whether playback stops there because of a drop of the network, a seek, or a change of the speed, which nobody knows in
 * advance. That is only so for the first stop after it. A drop matters only until playback has had time to buffer enough.
 */
function isSurprised(visit: JudgedVisit, from: number): boolean {
  const { looks, plan } = visit;
  const drops = listDrops(plan);
  const start = looks.find(({ isMoving }) => isMoving)!.time;
  // A stop uses up what is buffered. So does a drop: the segment that is arriving then comes late.
  const hasJustBegun = (time: number) => {
    const stood = looks.filter((look) => !look.isMoving && !look.isPaused && look.time <= time).at(-1)?.time ?? 0;
    const begun = Math.max(stood, ...drops.filter((drop) => drop < time));
    return time - begun < 15 || getGain(visit, begun, time) < getNeededBuffer(visit, getNoticeTime(visit, time, from));
  };
  const actions = plan.actions.filter(({ kind }) => kind === 'seek' || kind === 'rate');
  const changes = [...drops.filter(hasJustBegun), ...actions.map(({ time }) => time)];
  const isFirst = (time: number) =>
    looks.every(
      (look) => look.isMoving || look.isPaused || look.time < Math.max(start, time + 0.3) || look.time >= from,
    );
  const isNew = changes.some(
    (time) =>
      time < from && from < time + 15 && isFirst(time) && isBufferTooShort(visit, getNoticeTime(visit, time, from)),
  );
  // After a stop, browsers go on with little media. If that runs out at once, it is still the same stop.
  const stops = listStandstills(visit);
  const last = stops.filter((stop) => stop.from < from).at(-1);
  if (isNew || !last || from > last.to + 2 || !isBufferTooShort(visit, last.to)) return isNew;
  const { to } = stops.find((stop) => stop.from === from)!;
  return last.isSought ? to < last.to + 1 + getNeededBuffer(visit, last.to) : isSurprised(visit, last.from);
}

/** When a player can know that the network has changed. */
function getNoticeTime(visit: JudgedVisit, changed: number, end: number): number {
  let known = changed;
  // While one of the page's scripts arrives beside the media, nobody knows how fast the network is.
  for (const { from, to } of visit.scripts) if (from < known + 1 && known < to) known = to;
  // A player notices a change after a second.
  return Math.min(end, 1 + known);
}

const getLastLook = ({ looks }: JudgedVisit, time: number) => looks.filter((look) => look.time <= time).at(-1)!;

/** Whether playback has so little buffered at this time that even the lowest format comes too late. */
const isBufferTooShort = (visit: JudgedVisit, time: number) =>
  getLastLook(visit, time).ahead / getSpeed(visit, time) < getNeededBuffer(visit, time);

/** For how many seconds the buffered media must last at this time, so that the lowest format comes before its end. */
function getNeededBuffer(visit: JudgedVisit, time: number): number {
  const { media, network, service } = visit.plan;
  const { ahead, position } = getLastLook(visit, time);
  // A recorded segment is fetched again from its beginning. A live one can't be played before all of it has arrived.
  const { segmentSeconds } = media;
  const seconds = service.kind === 'recorded' ? ((position + ahead) % segmentSeconds) + 1 : segmentSeconds;
  const arrival = (seconds * getNeededRate(visit, LOWEST)) / visit.getByteRate(time);
  // The headers and the media come in answers of their own.
  return arrival + (4 * network.delay) / 1000;
}

/** The player measures the network over half a second, so a lower picture may come late by as much. Between two looks. */
const MEASURED_SECONDS = 0.55;

const noStops: Rule = {
  name: 'Playback never stops while the network carries the lowest format',
  find(visit) {
    const { media, service } = visit.plan;
    const needed = (1.5 * getNeededRate(visit, LOWEST)) / getArrivingShare(visit.plan);
    // If a manifest couldn't be fetched, that is tried again after the length of a segment.
    const faultSeconds = 15 + (service.kind === 'manifest' ? media.segmentSeconds : 0);
    // A live stream can't buffer enough for the page's scripts, so these take their half of the network. What was fetched
    // beside them is needed soon after.
    const isShared = ({ from, to }: Stop) =>
      service.kind !== 'recorded' && visit.scripts.some((load) => load.from < to && from < load.to + 1);
    return listStops(visit)
      .filter(({ from, to }) => to - from > MEASURED_SECONDS)
      .filter((stop) => isCarried(visit, isShared(stop) ? 2 * needed : needed, stop.from - 15, stop.to))
      .filter(({ from, to }) => !hasFault(visit, from - faultSeconds, to))
      .filter(({ from }) => !isLiveWait(visit, from) && !isSurprised(visit, from))
      .map(({ from, to }) => at(from, `stops for ${(to - from).toFixed(1)} s`));
  },
};

const noHang: Rule = {
  name: 'No visit hangs',
  find(visit) {
    const { seconds, service } = visit.plan;
    // A stream is loaded anew if its manifest couldn't be fetched for half a minute. That isn't simulated.
    const isReloaded = ({ time }: { time: number }) => service.kind === 'manifest' && hasFault(visit, time - 35, time);
    if (visit.errors.some(isReloaded)) return [];
    if (visit.errors.length) return visit.errors.map(({ time, code }) => at(time, code));
    const last = listStops(visit).at(-1);
    const isStuck = last && last.to > seconds - 0.5 && last.from < seconds - 20;
    const isServed = last && isCarried(visit, 2 * getNeededRate(visit, LOWEST), last.from + 5, seconds);
    return isStuck && isServed ? [at(last.from, 'stands still for good')] : [];
  },
};

const inStep: Rule = {
  name: 'The picture belongs to the sound',
  find({ looks, plan }) {
    const isBetween = (n: number, { segment, heardSegment }: Look) =>
      Math.min(segment, heardSegment) <= n && n <= Math.max(segment, heardSegment);
    // Segments of picture and sound needn't end at exactly the same time, and a lost one is in neither.
    const getDistance = (look: Look) =>
      Math.abs(look.segment - look.heardSegment) - plan.service.lost.filter((n) => isBetween(n, look)).length;
    const apart = looks.find((look) => look.isMoving && getDistance(look) > 1);
    return apart ? [at(apart.time, `segment ${apart.segment} is shown with the sound of ${apart.heardSegment}`)] : [];
  },
};

const presetBack: Rule = {
  name: 'The preset quality plays whenever the network carries it',
  find(visit) {
    const { looks, plan, preset, requests } = visit;
    const isRecorded = plan.service.kind === 'recorded';
    // A live segment is requested when the one before it is there, so each of them also waits for the server.
    const waitingShare = isRecorded ? 0 : plan.network.delay / 1000 / plan.media.segmentSeconds;
    const needed = (1.5 * getNeededRate(visit, preset)) / (1 - waitingShare);
    // What a live stream has buffered is shown in its old quality, also after a pause.
    const paused = looks.filter(({ isPaused }) => isPaused);
    const countPaused = (end: number) => paused.filter(({ time }) => time < end).length / 10;
    const getSince = ({ time, ahead }: Look) =>
      time - 15 - 4 * plan.media.segmentSeconds - (isRecorded ? 0 : ahead + countPaused(time));
    // After a seek back, a live stream shows again what it had buffered.
    const seek = plan.actions.find(({ kind }) => kind === 'seek');
    const sought = looks.filter(({ time }) => seek && !isRecorded && time < seek.time).at(-1);
    const oldEnd = sought ? sought.position + sought.ahead : 0;
    // A recorded segment in which a seek ends, or that begins soon after it, can't be replaced in time. What is arriving
    // is fetched to its end first.
    const running = requests.filter(
      ({ time, endTime }) => seek && time < 1000 * seek.time && endTime > 1000 * seek.time,
    );
    const freeTime = Math.max(seek?.time ?? 0, ...running.map(({ endTime }) => endTime / 1000));
    const isFixed = ({ time, position }: Look) =>
      isRecorded && !!seek && seek.time < time && time - (position % plan.media.segmentSeconds) < freeTime + 5;
    // A player that fetches nothing, because it has all media, doesn't learn that the network has become faster.
    const isKnown = ({ time }: Look) => {
      const last = requests.filter(({ endTime }) => endTime < 1000 * time).at(-1);
      return !last || visit.getByteRate(last.endTime / 1000) > needed;
    };
    const late = looks.find(
      (look) =>
        look.isMoving &&
        look.height < preset.height &&
        isKnown(look) &&
        !isFixed(look) &&
        getSince(look) > 0 &&
        !(sought && look.time > sought.time && look.position < oldEnd) &&
        !hasFault(visit, getSince(look) - 35, look.time) &&
        isCarried(visit, needed, getSince(look), look.time),
    );
    return late ? [at(late.time, `still ${late.height}p`)] : [];
  },
};

/** Whether the quality belongs to a segment whose rest was fetched in another format, after a drop. */
function isGivenUp({ looks, requests }: JudgedVisit, { quality, time }: ToldQuality): boolean {
  const height = qualityHeights[quality as QualityName];
  const itag = pictureFormats.find((format) => format.height === height)?.itag;
  const getPausedSeconds = (from: number) =>
    looks.filter((look) => look.isPaused && from < look.time && look.time < time).length / 10;
  const isNear = (end: number) => Math.abs(end - time) - getPausedSeconds(end) < 15;
  return requests.some(
    ({ url, isCancelled, endTime }) =>
      isCancelled && url.searchParams.get('itag') === String(itag) && isNear(endTime / 1000),
  );
}

/**
 * Whether this quality was told within a segment that had been given up, and only for the rest of it. That rest may be
 * short, but without it, playback would have stopped.
 */
function isRest(visit: JudgedVisit, before: ToldQuality, { time }: ToldQuality): boolean {
  const i = visit.looks.findIndex((look) => look.time >= time);
  return visit.looks[i - 1]?.segment === visit.looks[i]?.segment && isGivenUp(visit, { ...before, time });
}

/** The speed for which the picture at this time was fetched. The viewer may have changed it since. */
function getFetchedSpeed(visit: JudgedVisit, time: number): number {
  const { looks, plan } = visit;
  const change = plan.actions.find(({ kind }) => kind === 'rate')?.time ?? Number.POSITIVE_INFINITY;
  const last = looks.filter((look) => look.time < Math.min(change, time)).at(-1);
  const shown = looks.find((look) => look.time > time);
  const isOlder = !!last && !!shown && shown.position < last.position + last.ahead;
  return getSpeed(visit, isOlder ? last.time : time);
}

const noFlicker: Rule = {
  name: 'No quality is told for less than a second',
  find(visit) {
    const { looks, plan, told } = visit;
    const start = looks.find(({ isMoving }) => isMoving)?.time ?? Number.POSITIVE_INFINITY;
    return told
      .filter((shown, i) => {
        const { time } = shown;
        const next = told[i + 1];
        if (!i || !next || hasFault(visit, 0, time)) return false;
        const speed = getSpeed(visit, time);
        const seconds = ((next.time - time) * speed) / getFetchedSpeed(visit, time);
        // The shortest segments last a second.
        if (seconds > 0.9) return false;
        // After a stop or a jump, only the rest of a segment may be shown, and that in two qualities.
        const isNear = (other: { time: number }) => other.time > time - 0.2 && other.time < next.time + 0.2;
        const segment = looks.find((look) => look.time >= time)?.segment;
        const isInSegment = (look: Look) => look.segment === segment && look.time < next.time;
        const isBroken =
          plan.actions.some(isNear) || looks.some((look) => !look.isMoving && (isNear(look) || isInSegment(look)));
        return time < start || !(isBroken || isGivenUp(visit, shown) || isRest(visit, told[i - 1]!, shown));
      })
      .map(({ time, quality }) => at(time, `${quality} for less than a second`));
  },
};

export const rules: readonly Rule[] = [quickStart, noStops, noHang, inStep, presetBack, noFlicker, ...serviceRules];
