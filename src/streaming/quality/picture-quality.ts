import { isLocked } from '../../media/quality-constraint';
import type { AppendGate } from '../buffers/append-gate';
import type { LoaderContext } from '../loader-context';
import type { RequestScheduler } from '../requests/request-scheduler';
import { RequestState } from '../requests/segment-request';
import { FirstPictureRule } from './first-picture-rule';
import { PictureReplacement } from './picture-replacement';
import { PlayingPictureRule } from './playing-picture-rule';
import { SegmentRestart } from './segment-restart';

/**
 * Adapts the video format to the current speed of the network: by one rule until the first picture shows, by another
 * while the video plays.
 */
export class PictureQuality {
  private readonly firstPicture: FirstPictureRule;
  private readonly playingPicture: PlayingPictureRule;
  private readonly replacement: PictureReplacement;

  constructor(
    private readonly loader: LoaderContext,
    gate: AppendGate,
    scheduler: RequestScheduler,
  ) {
    const restart = new SegmentRestart(loader, scheduler);
    this.firstPicture = new FirstPictureRule(loader, restart);
    this.replacement = new PictureReplacement(loader);
    this.playingPicture = new PlayingPictureRule(loader, gate, restart, this.replacement);
  }

  /** Whether a picture is arriving whose format can still be changed. */
  isWatching(): boolean {
    const { awaitsPicture, manifest, videoTrack } = this.loader;
    const [request] = videoTrack.requests;
    const isRunning = request?.state >= RequestState.Sent && request.state < RequestState.Complete;
    // While a live stream plays, a request mostly waits for the encoder.
    const isLiveWait = manifest.isLive && !awaitsPicture && !request?.timing.bytesLoaded;
    return isRunning && !isLiveWait && this.isFree();
  }

  /**
   * Whether the format may be changed now. A live segment that its encoder is still writing doesn't show the speed of the
   * network.
   */
  private isFree(): boolean {
    const { formatSelector, manifest, paused, policy } = this.loader;
    return !(manifest.isLive && policy.subfragmentedFmp4) && !paused && !isLocked(formatSelector.constraint);
  }

  /**
   * Switches the video format if the speed of the network has changed. Call each time the loader's main loop runs,
   * before it chooses the formats.
   */
  followNetwork(): void {
    const { awaitsPicture, formatSelector, audioTrack, videoTrack, manifest, lastSeekTime } = this.loader;
    formatSelector.isSoundFetched = !!audioTrack.nextFragment?.endOfStream && !audioTrack.requests.length;
    if (awaitsPicture) {
      const hasLiveSegment = manifest.isLive && videoTrack.lastAnswerTime > lastSeekTime;
      if (hasLiveSegment && this.isFree()) this.firstPicture.lowerNextSegment();
      else if (this.isWatching()) this.firstPicture.apply();
      return;
    }
    if (manifest.isLive) {
      if (this.isWatching()) this.playingPicture.replaceLateSegment();
      return;
    }
    if (this.isFree()) this.playingPicture.stepUp();
    if (this.isWatching()) this.playingPicture.stepDown();
  }

  /**
   * Replaces buffered video of lower quality if there is time for that. Call each time the loader's main loop runs,
   * after it has chosen the formats.
   */
  replaceLowerPicture(): void {
    const { awaitsPicture, manifest, seeking } = this.loader;
    if (this.isFree() && !manifest.isLive && !awaitsPicture && !seeking) this.replacement.update();
  }
}
