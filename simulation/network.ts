import type { SimulatedClock } from './clock';
import type { Dice } from './dice';

/** From second `from` on, the network carries this many kbit/s. */
export interface Speed {
  from: number;
  kbps: number;
}

export interface NetworkSettings {
  speeds: readonly Speed[];
  /** How long a request takes until its answer begins, in milliseconds. */
  delay: number;
  /** Answers arrive in bursts that are up to this many milliseconds apart. */
  burst: number;
}

/** Follows one answer. */
export interface Receiver {
  /** Called when the first byte arrives. */
  onStart(): void;
  /** `bytes`: how many have arrived since the last call. */
  onBytes(bytes: number): void;
  onEnd(): void;
}

interface Transfer {
  receiver: Receiver;
  left: number;
  hasStarted: boolean;
}

/** How often data arrives while an answer is on its way, in milliseconds. */
const STEP = 10;
const PACKET_BYTES = 1460;

/** A line whose speed all answers share. */
export class SimulatedNetwork {
  /** Bytes of all answers so far. */
  carriedBytes = 0;
  private readonly transfers: Transfer[] = [];
  private budget = 0;
  private lastStep = 0;
  private quietEnd = 0;
  private timer = 0;

  constructor(
    private readonly clock: SimulatedClock,
    private readonly settings: NetworkSettings,
    private readonly dice: Dice,
  ) {}

  /** Carries an answer of this many bytes. Returns a function that cancels it. */
  carry(bytes: number, receiver: Receiver): () => void {
    const transfer = { receiver, left: bytes, hasStarted: false };
    this.transfers.push(transfer);
    if (!this.timer) {
      this.lastStep = this.clock.now;
      this.budget = 0;
      this.continue();
    }
    return () => this.drop(transfer);
  }

  get delay(): number {
    return this.settings.delay;
  }

  /** Returns the bytes per second that the network carries now. */
  getByteRate(time = this.clock.now): number {
    const { speeds } = this.settings;
    let { kbps } = speeds[0]!;
    for (const speed of speeds) if (1000 * speed.from <= time) kbps = speed.kbps;
    return (1000 * kbps) / 8;
  }

  private drop(transfer: Transfer): void {
    const i = this.transfers.indexOf(transfer);
    if (i >= 0) this.transfers.splice(i, 1);
  }

  private continue(): void {
    this.timer = this.clock.wait(STEP, () => this.deliver());
  }

  private deliver(): void {
    const { clock, settings, transfers } = this;
    this.budget += (this.getByteRate() * (clock.now - this.lastStep)) / 1000;
    this.lastStep = clock.now;
    this.timer = 0;
    if (clock.now >= this.quietEnd) {
      if (settings.burst) this.quietEnd = clock.now + this.dice.between(0, settings.burst);
      this.handOut();
    }
    if (this.transfers.length && !this.timer) this.continue();
    else if (!transfers.length) this.budget = 0;
  }

  /**
   * Gives each answer the same share of the bytes that have arrived, but at least a packet: `budget` may become negative.
   * The answers that got something go to the end of the list.
   */
  private handOut(): void {
    const waiting = [...this.transfers];
    while (waiting.length && this.budget > 0) {
      const share = Math.max(this.budget / waiting.length, PACKET_BYTES);
      const transfer = waiting.shift()!;
      // An answer may be cancelled while another one is being handed out.
      if (!this.transfers.includes(transfer)) continue;
      const bytes = Math.min(transfer.left, Math.floor(share));
      this.budget -= bytes;
      this.carriedBytes += bytes;
      transfer.left -= bytes;
      this.drop(transfer);
      if (transfer.left) this.transfers.push(transfer);
      const { receiver } = transfer;
      if (!transfer.hasStarted) receiver.onStart();
      transfer.hasStarted = true;
      receiver.onBytes(bytes);
      if (!transfer.left) receiver.onEnd();
    }
  }
}
