import { DomListenerGroup } from '../../../base/dom/dom-listener-group';
import { isWindowAccessible } from '../../library/page-windows';
import { runGuarded } from '../../library/shared-reporting';

/** Counts what the viewer did while an ad was there. */
export class PresenceCounters {
  keydown = 0;
  mousedown = 0;
  mousemove = 0;
  scroll = 0;
  startTime = Date.now();

  getPresenceFields(): Record<string, number | undefined> {
    return {
      ptlt: Date.now() - this.startTime,
      pnk: this.keydown || undefined,
      pnc: this.mousedown || undefined,
      pnmm: this.mousemove || undefined,
      pns: this.scroll || undefined,
    };
  }
}

type Activity = 'keydown' | 'mousedown' | 'mousemove' | 'scroll';

const countedEvents: readonly (readonly [name: string, activity: Activity, errorCode: number])[] = [
  ['mousedown', 'mousedown', 301],
  ['scroll', 'scroll', 302],
  ['touchmove', 'scroll', 303],
  ['mousemove', 'mousemove', 304],
  ['keydown', 'keydown', 305],
];

/** Counters stop at this number. */
const MAX_COUNT = 100_000;

/** Counts the viewer's actions in this window, and in those around it if they belong to the same site. */
export class PageActivityMonitor extends DomListenerGroup {
  constructor(private readonly counters: PresenceCounters) {
    super();
    this.watchWindow(window);
    if (getFrameNestingType() !== '1') return;
    try {
      for (let current: Window = window; current !== current.top; ) {
        current = current.parent;
        this.watchWindow(current);
      }
    } catch {
      // Windows of other sites can't be watched.
    }
  }

  private watchWindow(target: Window): void {
    for (const [name, activity, errorCode] of countedEvents) {
      const count = () => runGuarded(errorCode, () => this.count(activity));
      this.listen(name === 'scroll' ? target : target.document, name, count, undefined, true);
    }
  }

  private count(activity: Activity): void {
    if (this.counters[activity] <= MAX_COUNT) this.counters[activity]++;
  }
}

/**
 * Returns "0" for a page of its own, "1" for one in frames of the same site, "2" if the top window belongs to another
 * site.
 */
function getFrameNestingType(): '0' | '1' | '2' {
  if (!isWindowAccessible(window.top)) return '2';
  try {
    return window.frameElement ? '1' : '0';
  } catch {
    return '2';
  }
}
