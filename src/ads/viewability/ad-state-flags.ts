/**
 * Each state of an ad has two bits: the first one is set if the ad was in this state at the latest update, the second
 * one if it ever was. 0 means that there is no such bit.
 */
const flagBits = {
  vs: [1, 0],
  vw: [0, 1],
  am: [2, 2],
  a: [4, 4],
  f: [8, 8],
  bm: [16, 16],
  b: [32, 32],
  avw: [0, 64],
  cm: [128, 128],
  pv: [256, 256],
  gdr: [0, 512],
  p: [0, 1024],
  r: [0, 2048],
  m: [0, 4096],
  um: [0, 8192],
  ef: [0, 16384],
  s: [0, 32768],
  pmx: [0, 16777216],
} as const;

export type AdStateFlag = keyof typeof flagBits;

/** The states that an ad has been in, as bits for its reports. */
export class AdStateFlags {
  /** Bits of the states at the latest update. */
  instantaneousBits = 0;
  private raisedBits = 0;
  private reportedBits = 0;

  raise(name: AdStateFlag): void {
    const [instantaneous, sticky] = flagBits[name];
    this.instantaneousBits |= instantaneous;
    this.raisedBits |= sticky;
  }

  /** Returns the bits of these states that no earlier call has returned. */
  takeNewStickyBits(names: readonly AdStateFlag[]): number {
    return this.takeNewBits(names.reduce((bits, name) => bits | flagBits[name][1], 0));
  }

  takeAllNewStickyBits(): number {
    return this.takeNewBits(~0);
  }

  /** Returns the bits that are still to be reported. */
  getNewStickyBits(): number {
    return this.raisedBits & ~this.reportedBits;
  }

  cumulativeStickyBits(): number {
    return this.raisedBits;
  }

  private takeNewBits(wanted: number): number {
    const bits = this.getNewStickyBits() & wanted;
    this.reportedBits |= bits;
    return bits;
  }
}
