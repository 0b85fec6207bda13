import type { BandwidthEstimator } from './bandwidth-estimator';

const PACKET_BYTES = 1500;

interface Block {
  bytes: number;
  /** Milliseconds between the arrival of the block before and of this one. NaN for the first block. */
  gap: number;
}

/**
 * Measures the byte rate of a segment that is sent while it is still being made. Between its bursts the connection
 * waits for the encoder, so only the packets after the first of each burst show how fast the network is.
 */
export class PacketTrainSampler {
  private lastBlockTime = Number.NaN;
  private readonly blocks: Block[] = [];
  private bytes = 0;
  private transferMs = 0;
  private totalMs = 0;

  constructor(private readonly bandwidthEstimator: BandwidthEstimator) {}

  recordBlock(bytes: number, highResolutionTime: number): void {
    this.blocks.push({ bytes, gap: highResolutionTime - this.lastBlockTime });
    this.lastBlockTime = highResolutionTime;
  }

  /**
   * Adds the oldest recorded block to the measurement. Call once for each processed chunk, in the order in which the
   * data arrived.
   */
  takeRecord(continuesFragment: boolean, endsFragment: boolean): void {
    const block = this.blocks.shift();
    if (block) {
      this.bytes += continuesFragment ? block.bytes : Math.max(0, block.bytes - PACKET_BYTES);
      this.transferMs += continuesFragment ? block.gap : 0;
      this.totalMs += block.gap || 0;
    }
    if (endsFragment) this.finishFragment();
  }

  private finishFragment(): void {
    if (this.transferMs > 0) {
      this.bandwidthEstimator.addByteRateSample(this.totalMs / 1000, this.bytes / (this.transferMs / 1000));
    }
    this.bytes = this.transferMs = this.totalMs = 0;
  }
}
