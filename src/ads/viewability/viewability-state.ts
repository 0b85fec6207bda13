import { getFrameAddresses } from '../library/page-windows';
import { FlagRegistry } from './flag-registry';
import { isFramedByOthers } from './page-measures';
import type { Rect, Size } from './rectangles';

/** How an ad is measured: the source that tells how much of the ad is visible. */
export type MeasurementMethod =
  /** The element's position in the top window */
  | 'geo'
  /** The browser's IntersectionObserver */
  | 'nio'
  /** Data that the page passes to the frame of an ad */
  | 'aio'
  /** Hit tests: whether the window shows an element at certain points */
  | 'iem'
  /** Data that another measurement program sends */
  | 'exc'
  /** Data that a native app returns on request */
  | 'nis'
  /** Data that a native app sends some time after a request */
  | 'gsv';

const stateFlags = [
  ['nio_mode', true],
  ['mv', true],
  ['omid', false],
  ['fcs', true],
  ['osd', true],
  ['srmi', true],
  ['epoh', true],
  ['umt', true],
  ['gmpd', true],
  ['sel', true],
  ['cll', true],
  ['ioa', true],
  ['isu', true],
  ['ald', true],
  ['ftm', true],
  ['inapp', true],
] as const;

type StateFlagName = (typeof stateFlags)[number][0];

/** Why nothing can be measured: no method works ("i"), or the browser doesn't report the page's visibility ("pv"). */
type Obstacle = 'i' | 'pv';

/** Identifies this frame in messages, because several frames may share one observer. */
export interface FrameIdentity {
  readonly number: number;
  readonly text: string;
}

/** The timer mode in which every element is measured five times a second. */
export const DENSE_TIMER = 79463069;

/** What is known about the page on which ads are measured. Times are from `getMeasurementTime`, or -1 if not set. */
export class ViewabilityState {
  /** Whether a window around this one belongs to another site. */
  isInIframe = isFramedByOthers();
  readonly domain = getHost(getFrameAddresses().pop());
  method: MeasurementMethod = 'geo';
  readonly flags = new FlagRegistry<StateFlagName>();
  /** The kind of ads that are measured. 3 stands for ads in videos. */
  clientKind = 0;
  /** A letter that reports contain. "b" stands for a page that shows ads itself, through the player's ads bridge. */
  mode = 'j';
  timerMode = 0;
  obstacle: Obstacle | undefined;

  documentSize: Size | undefined;
  outerSize: Size | undefined;
  screenSize: Size | undefined;
  viewportSize: Size | undefined;

  /** Whether another frame of the ad network reports what is visible. */
  isFrameDataMode = false;
  frameViewport: Rect | undefined;
  frameIdentity: FrameIdentity = { number: 0, text: '' };

  lastPassTime = -1;
  /** When the page was first measured. */
  initTime = -1;
  /** When the latest ad began. */
  measurementStart = -1;
  isPageSeenVisible = false;
  visibleSince = -1;
  hiddenSince = -1;

  constructor() {
    for (const [name, isReportable] of stateFlags) {
      const flag = this.flags.defineFlag(name, [0, 1, 2]);
      if (isReportable) flag.markFlagReportable();
    }
  }

  /** Stores the viewer's experiments, which reports list. Some of them set flags. */
  setViewabilityExperimentIds(ids: readonly number[]): void {
    this.flags.applyFlagExperiments(ids);
  }
}

function getHost(url: string | undefined): string {
  try {
    return new URL(url ?? '').host;
  } catch {
    return '';
  }
}
