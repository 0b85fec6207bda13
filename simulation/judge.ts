import { qualityHeights } from '../src/media/quality-names';
import { findBestHeight, type Line, listPlayedSegments } from './best-picture';
import { SimulatedClock } from './clock';
import { Dice } from './dice';
import type { JudgedVisit } from './judged-visit';
import { pictureFormats, SimulatedMedia } from './media';
import { SimulatedNetwork } from './network';
import { listStops, rules } from './rules';
import type { VisitPlan, VisitReport } from './visit';

/** What is known of a visit once it is over. */
export interface Verdict {
  seed: number;
  isLive: boolean;
  /** Seconds until the first picture. */
  start: number;
  /** Seconds in which playback stood still. */
  stopped: number;
  height: number;
  /** The mean height, compared with the best that was possible. */
  share: number;
  /** How often the quality has changed. */
  changes: number;
  /** Seconds from the first picture until the page's other scripts have loaded. */
  scripts: number;
  broken: { rule: string; faults: string[] }[];
}

export function judgeVisit(report: VisitReport, plan: VisitPlan): Verdict {
  const network = new SimulatedNetwork(new SimulatedClock(), plan.network, new Dice(0));
  const getByteRate = (time: number) => network.getByteRate(1000 * time);
  const preset = pictureFormats.find((format) => format.height === qualityHeights[plan.quality])!;
  const visit = { ...report, plan, preset, getByteRate };
  const played = listPlayedSegments(report, plan);
  const seconds = played.reduce((sum, segment) => sum + segment.seconds, 0);
  const height = played.reduce((sum, segment) => sum + segment.seconds * segment.height, 0) / seconds || 0;
  const best = findBestHeight(played, new SimulatedMedia(plan.media), preset.height, getLine(visit));
  const start = report.looks.find(({ isMoving }) => isMoving)?.time ?? plan.seconds;
  return {
    seed: plan.seed,
    isLive: plan.service.kind !== 'recorded',
    start,
    stopped: listStops(visit).reduce((sum, { from, to }) => sum + to - from, 0),
    height,
    changes: report.told.length - 1,
    scripts: Math.max(0, report.scriptsTime - start),
    share: seconds ? height / best : 0,
    broken: rules.map((rule) => ({ rule: rule.name, faults: rule.find(visit) })).filter(({ faults }) => faults.length),
  };
}

function getLine({ getByteRate, plan, scripts }: JudgedVisit): Line {
  const delay = plan.network.delay / 1000;
  const faults = plan.service.faults.filter(({ kind, isFirstOnly }) => kind !== 'late' && !isFirstOnly);
  const getScriptRate = (time: number) =>
    scripts
      .filter(({ from, to }) => from + delay <= time && time < to)
      .reduce((sum, { bytes, from, to }) => sum + bytes / (to - from - delay), 0);
  return {
    // Each segment of a live stream has a request of its own, which is sent after the one before it.
    delay: plan.service.kind === 'recorded' ? 0 : delay,
    getByteRate: (time) => (time < delay ? 0 : Math.max(0, getByteRate(time) - getScriptRate(time))),
    isServed: (time) => !faults.some(({ from, to }) => from <= time && time < to),
  };
}
