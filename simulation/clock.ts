interface Timer {
  id: number;
  time: number;
  callback: (() => void) | undefined;
}

/** All clocks count on: the player's script may still cancel a timer of the visit before. */
let lastId = 0;

/** A clock that jumps from one event to the next, so that minutes pass in a moment. Times are milliseconds. */
export class SimulatedClock {
  now = 0;
  /** A binary heap: the next timer is the first one. */
  private readonly timers: Timer[] = [];
  private readonly byId = new Map<number, Timer>();

  /** Calls back after `delay`. Returns the timer's id. */
  wait(delay: number, callback: () => void): number {
    const timer = { id: ++lastId, time: this.now + Math.max(0, delay || 0), callback };
    this.byId.set(timer.id, timer);
    this.add(timer);
    return timer.id;
  }

  cancel(id: number | undefined): void {
    const timer = this.byId.get(id!);
    if (!timer) return;
    timer.callback = undefined;
    this.byId.delete(timer.id);
  }

  /** Lets time pass, up to `end`. Between two events, everything runs that waits for a promise. */
  async runUntil(end: number): Promise<void> {
    await settle();
    while (this.timers.length && this.timers[0]!.time <= end) {
      const { callback, id, time } = this.takeFirst();
      if (!callback) continue;
      this.byId.delete(id);
      this.now = time;
      callback();
      await settle();
    }
    this.now = end;
  }

  private add(timer: Timer): void {
    const { timers } = this;
    let i = timers.length;
    while (i > 0) {
      const parent = (i - 1) >> 1;
      if (!isBefore(timer, timers[parent]!)) break;
      timers[i] = timers[parent]!;
      i = parent;
    }
    timers[i] = timer;
  }

  private takeFirst(): Timer {
    const { timers } = this;
    const first = timers[0]!;
    const last = timers.pop()!;
    if (!timers.length) return first;
    let i = 0;
    for (;;) {
      const left = 2 * i + 1;
      if (left >= timers.length) break;
      const right = left + 1;
      const child = right < timers.length && isBefore(timers[right]!, timers[left]!) ? right : left;
      if (!isBefore(timers[child]!, last)) break;
      timers[i] = timers[child]!;
      i = child;
    }
    timers[i] = last;
    return first;
  }
}

const isBefore = (a: Timer, b: Timer) => a.time < b.time || (a.time === b.time && a.id < b.id);

/** Resolves once all promises have been dealt with: called within a promise, `nextTick` waits for all others. */
const settle = () => new Promise<void>((resolve) => Promise.resolve().then(() => process.nextTick(resolve)));
