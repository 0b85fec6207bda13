import type { MediaFormat } from '../../media/media-format';
import { getRepresentation } from '../../media/representations/representation';
import { FragmentType } from '../../media/segments/fragment-info';
import { restartTrackAtSequence } from '../live/manifestless-sync';
import type { LoaderContext } from '../loader-context';
import type { RequestScheduler } from '../requests/request-scheduler';

/** Cancels the request for the video segment that is arriving, and fetches that segment again in the chosen format. */
export class SegmentRestart {
  constructor(
    private readonly loader: LoaderContext,
    private readonly scheduler: RequestScheduler,
  ) {}

  /**
   * Whether the whole segment in this format has fewer bytes than are missing of the segment that is arriving, by more
   * than `savedBytes`. Also false if no picture shows yet and a part of the arriving segment was appended already.
   */
  isQuicker({ byteRate }: MediaFormat, savedBytes = 0): boolean {
    const { awaitsPicture, videoTrack, manifest } = this.loader;
    const { requests, lastAppended } = videoTrack;
    const { fragments, range } = requests[0].info;
    const last = fragments[fragments.length - 1];
    const representation = getRepresentation(last);
    if (manifest.isLive && last.type === FragmentType.Media) {
      const seconds = last.length / last.stream.info.byteRate;
      return last.length - requests[0].timing.bytesLoaded > byteRate * seconds + savedBytes;
    }
    if (!range || !representation.isRangeIndexed()) return false;
    if (!representation.isInitialized()) return true;
    const position = range.start + requests[0].timing.bytesLoaded;
    const [piece] = representation.getFragmentsInRange(last.sliceFragmentInfo(position - last.range!.start, 0, false));
    if (awaitsPicture && piece.isSameFragment(lastAppended)) return false;
    return piece.range!.length - piece.offset > byteRate * piece.duration + savedBytes;
  }

  beginAnew(): void {
    const { videoTrack, audioTrack, currentTime } = this.loader;
    videoTrack.restartSegment();
    this.scheduler.updateFormatSelection();
    // The newest live segment may be another one by now. The picture must begin with the same one as the sound.
    if (videoTrack.headPending && audioTrack.headSequenceNumber !== -1) {
      videoTrack.headPending = false;
      restartTrackAtSequence(videoTrack, audioTrack.headSequenceNumber);
      return;
    }
    if (!videoTrack.nextFragment && !currentTime) {
      this.scheduler.requestHeaders(videoTrack, videoTrack.representation, true);
    }
  }
}
