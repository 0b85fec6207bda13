import type { MediaFormat } from '../../media/media-format';
import { isLocked } from '../../media/quality-constraint';
import type { AppendGate } from '../buffers/append-gate';
import { getArrivingNumber } from '../live/live-head-request';
import { restartTrackAtSequence } from '../live/manifestless-sync';
import type { LoaderContext } from '../loader-context';
import type { RequestScheduler } from '../requests/request-scheduler';
import { RequestState } from '../requests/segment-request';
import { FirstPictureRule } from './first-picture-rule';
import { LatePictureRule } from './late-picture-rule';

/**
 * Adapts the video format to the current speed of the network. `FormatSelector` chooses the format of the next segment.
 * This class tells it how much of the buffer may be used up, and lowers the format of a segment that is arriving.
 */
export class PictureQuality {
  private readonly firstPicture: FirstPictureRule;
  private readonly latePicture: LatePictureRule;

  constructor(
    private readonly loader: LoaderContext,
    private readonly gate: AppendGate,
    private readonly scheduler: RequestScheduler,
  ) {
    this.firstPicture = new FirstPictureRule(loader);
    this.latePicture = new LatePictureRule(loader, gate);
  }

  /** Whether a picture is arriving whose format can still be changed. */
  isWatching(): boolean {
    const [request] = this.loader.videoTrack.requests;
    const isRunning = request?.state >= RequestState.Sent && request.state < RequestState.Complete;
    return isRunning && this.isFree() && this.loader.picture.isMeasurable();
  }

  private isFree(): boolean {
    const { formatSelector, paused } = this.loader;
    return !paused && !isLocked(formatSelector.constraint);
  }

  /**
   * Follows the speed of the network. Call each time the loader's main loop runs, before it chooses the formats. A
   * segment that would come too late is fetched again in a lower format.
   */
  followNetwork(): void {
    const { awaitsPicture, formatSelector, audioTrack, picture } = this.loader;
    formatSelector.isSoundFetched = !!audioTrack.nextFragment?.endOfStream && !audioTrack.requests.length;
    const secondsLeft = this.gate.getSecondsLeft();
    const spareSeconds = secondsLeft - picture.getReserveSeconds(secondsLeft);
    // Infinite once all media is there.
    picture.spareSeconds = awaitsPicture || !Number.isFinite(spareSeconds) ? 0 : spareSeconds;
    const spentShare = Math.max(0, picture.spareSeconds) / picture.spendingSeconds;
    formatSelector.affordableShare = picture.getUsableShare() + spentShare;
    formatSelector.isRunningOut = this.isRunningOut();
    formatSelector.mayChoose = awaitsPicture ? picture.mayChoose() : undefined;
    if (!this.isWatching()) return;
    const rule = awaitsPicture ? this.firstPicture : this.latePicture;
    if (!rule.findFormat()) return;
    picture.learnSize();
    const format = rule.findFormat();
    if (format && (awaitsPicture || picture.isReadyFor(format))) this.restartSegment(format);
  }

  private isRunningOut(): boolean {
    const { bandwidthEstimator, formatSelector, picture, requestSizer } = this.loader;
    const { arrivals } = bandwidthEstimator;
    const chosen = formatSelector.targetVideo?.info;
    // Right after a seek, nothing is measured yet. And scripts may have arrived more slowly than media does.
    if (!chosen || !(arrivals.getByteRate() > 0) || !arrivals.isMediaKnown()) return false;
    return picture.isRunningOut(chosen, requestSizer.getCurrentByteRate() / requestSizer.playbackRate);
  }

  /** Cancels the request for the segment that is arriving, and fetches that segment again in this format. */
  private restartSegment(format: MediaFormat): void {
    const { loader, scheduler } = this;
    const { audioTrack, bandwidthEstimator, currentTime, formatSelector, videoTrack } = loader;
    if (format !== formatSelector.targetVideo!.info) {
      formatSelector.switchTo(format);
      const byteRate = bandwidthEstimator.arrivals.getLatestByteRate();
      if (byteRate > 0) bandwidthEstimator.restartAt(byteRate);
    }
    formatSelector.isSwitchUrgent = true;
    this.latePicture.noteRestart();
    const { headSequenceNumber } = audioTrack;
    const number = headSequenceNumber === -1 ? getArrivingNumber(videoTrack.requests[0]) : headSequenceNumber;
    videoTrack.restartSegment();
    scheduler.updateFormatSelection();
    // The newest live segment may be another one by now. The picture must begin with the same one as the sound.
    if (videoTrack.headPending && number >= 0) {
      restartTrackAtSequence(videoTrack, number);
    } else if (!videoTrack.nextFragment && !currentTime) {
      scheduler.requestHeaders(videoTrack, videoTrack.representation, true);
    }
  }

  /**
   * Replaces buffered video of lower quality if there is time for that. Call each time the loader's main loop runs,
   * after it has chosen the formats.
   */
  replaceLowerPicture(): void {
    if (this.isFree()) this.loader.picture.replaceLowerPicture();
  }
}
