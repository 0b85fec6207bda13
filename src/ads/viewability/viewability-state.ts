import { getFrameAddresses } from '../library/page-windows';
import { FlagRegistry } from './flag-registry';
import { isFramedByOthers } from './page-measures';
import type { Rect, Size } from './rectangles';

/** How the measurement learns what shows. */
export type MeasurementMethod =
  /** Where the element lies in the top window */
  | 'geo'
  /** The browser's observer of intersections */
  | 'nio'
  /** What the page tells the frame of an ad */
  | 'aio'
  /** Looks at single points of the window */
  | 'iem'
  /** An outside measurer pushes its numbers */
  | 'exc'
  /** A native app is asked, and answers */
  | 'nis'
  /** A native app is asked, and pushes its numbers later */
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

/** Why nothing can be measured on the page: no method works, or it doesn't say whether it is visible. */
type Obstacle = 'i' | 'pv';

/** Tells measurements apart where several frames share one observer. */
export interface FrameIdentity {
  readonly number: number;
  readonly text: string;
}

/** Every measured element is looked at five times a second. */
export const DENSE_TIMER = 79463069;

/** What the measurement knows of the page; all its parts share it. Times are those of its own clock, -1 for none. */
export class ViewabilityState {
  /** A page around the frame belongs to another site. */
  isInIframe = isFramedByOthers();
  readonly domain = getHost(getFrameAddresses().pop());
  method: MeasurementMethod = 'geo';
  readonly flags = new FlagRegistry<StateFlagName>();
  /** 3 for ads in videos. */
  clientKind = 0;
  /** Who uses the measurement, as reports tell it: "b" for a page that reaches the ads through the player's bridge. */
  mode = 'j';
  timerMode = 0;
  obstacle: Obstacle | undefined;

  documentSize: Size | undefined;
  outerSize: Size | undefined;
  screenSize: Size | undefined;
  viewportSize: Size | undefined;

  /** Another frame of the ad network tells what shows. */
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

  /** Reports tell them, and they may set flags. */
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
