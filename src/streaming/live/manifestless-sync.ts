import { isPlaceholderFormat } from '../../media/media-format';
import type { Cuepoint } from '../../media/segments/live-metadata';
import type { SegmentRecord } from '../../media/segments/segment-index';
import type { StreamTrack } from '../buffers/stream-track';
import type { LoaderContext } from '../loader-context';

/** Added to the time at which both tracks begin, so that a seek lands inside their first segments. */
const START_MARGIN_SECONDS = 0.1;

/**
 * For live streams without a list of segments. Learns the segments from the received data, and makes audio and video
 * begin at the same segment.
 */
export class ManifestlessSync {
  constructor(private readonly loader: LoaderContext) {}

  followProcessor(track: StreamTrack): void {
    const { manifest } = this.loader;
    const { processor } = track;
    if (manifest.isManifestless) {
      processor.subscribe('placeholderinfo', (segment) => this.addLiveSegmentInfo(track, segment));
      processor.subscribe('segmentinfo', (segment) => this.addLiveSegmentInfo(track, segment));
      processor.subscribe('placeholderrollback', ({ sequenceNumber }) =>
        manifest.removeSegmentFromStreams(sequenceNumber, this.isVideo(track)),
      );
    }
    if (this.isVideo(track)) processor.subscribe('cuepoint', (cue, number) => this.onCuepoint(cue, number));
  }

  private isVideo(track: StreamTrack): boolean {
    return track === this.loader.videoTrack;
  }

  private addLiveSegmentInfo(track: StreamTrack, segment: SegmentRecord): void {
    const { manifest } = this.loader;
    const isVideo = this.isVideo(track);
    if (!manifest.addSegmentToStreams(segment, isVideo) || !isVideo) return;
    // The audio of this segment may not have arrived yet. It is listed anyway, so that a seek looks for it in the same
    // place.
    manifest.addSegmentToStreams({ ...segment, isInterpolated: true }, false);
    this.requestSyncSeek(segment.startTime, segment.endTime);
  }

  private onCuepoint(cuepoint: Cuepoint, sequenceNumber: number): void {
    const { manifest, videoTrack } = this.loader;
    if (videoTrack.representation.index.getLastSegmentNumber() > sequenceNumber) return;
    manifest.cuepoints.push(cuepoint);
    manifest.publish('cuepointsadded');
  }

  syncManifestlessTracks(): void {
    const { videoTrack, audioTrack } = this.loader;
    const track = [videoTrack, audioTrack].find(
      ({ headSequenceNumber, processor }) => headSequenceNumber === -1 && processor.output.length > 0,
    );
    if (!track) return;
    const other = this.loader.getOtherTrack(track);
    const { sequenceNumber } = track.processor.output[0].info;
    if (isPlaceholderFormat(other.representation.info)) {
      // The other track is only a placeholder without media, so it gets the number of this track's segment.
      other.headPending = false;
      other.headSequenceNumber = sequenceNumber;
    }
    const target = other.headSequenceNumber;
    // If the servers have lost that segment, the track comes back with another one. It then begins there.
    if (target !== -1 && target !== sequenceNumber && target !== track.sharedNumber) {
      this.realignTrack(track, sequenceNumber, target);
      return;
    }
    track.headSequenceNumber = sequenceNumber;
    track.headStartTime = Number.NaN;
    if (other.headSequenceNumber !== -1) this.announceStart([track, other]);
  }

  private announceStart(tracks: StreamTrack[]): void {
    const { loader } = this;
    for (const track of tracks) track.sharedNumber = -1;
    const startTime = Math.max(...tracks.map(getHeadStart));
    loader.pendingHeadSeek?.resolve(startTime + START_MARGIN_SECONDS);
    loader.pendingHeadSeek = null;
    this.requestSyncSeek(startTime, Math.min(...tracks.map(getHeadEnd)));
  }

  /**
   * Makes the track begin with the same segment as the other track. Both had requested the newest segment, but a new
   * one was made between the two requests.
   */
  private realignTrack(track: StreamTrack, actual: number, target: number): void {
    this.loader.manifest.removeSegmentFromStreams(actual, this.isVideo(track));
    restartTrackAtSequence(track, target);
    const details = { start: '1', target: String(target), actual: String(actual) };
    this.loader.raiseLoaderError(false, 'qoe.avsync', details);
  }

  /**
   * Requests a seek to the time at which both tracks begin, after the running script has ended. Playback that is
   * already between `startTime` and `endTime` needn't seek.
   */
  private requestSyncSeek(startTime: number, endTime: number): void {
    Promise.resolve().then(() => {
      const { loader } = this;
      const areBothFound = loader.videoTrack.headSequenceNumber !== -1 && loader.audioTrack.headSequenceNumber !== -1;
      if (loader.isDisposed() || !loader.policy.manifestlessSynchronized) return;
      if (!loader.syncSeekPending || !areBothFound) return;
      loader.syncSeekPending = false;
      if (loader.currentTime >= startTime && loader.currentTime < endTime) return;
      correctTimes(loader.videoTrack);
      correctTimes(loader.audioTrack);
      loader.publish('seekplayerrequired', startTime + START_MARGIN_SECONDS, true);
    });
  }

  /** Reports to the statistics, once, whether the stream arrives in the way that the policy expects. */
  reportStreamability(): void {
    const { policy, videoTrack } = this.loader;
    const metadata = videoTrack.processor.peekFirstOutput()?.liveMetadata;
    if (!metadata) return;
    const isStreamable = metadata.streamable && !policy.defraggedFromSubfragments;
    const key = isStreamable === policy.subfragmentedFmp4 ? 'strm' : 'strmbug';
    const flags = [isStreamable, policy.subfragmentedFmp4, policy.defraggedFromSubfragments].map(Number);
    this.loader.publishDiagnostic(key, `strm.${flags[0]};sfmp4.${flags[1]};dfs.${flags[2]}`, true);
  }
}

/** Makes a track that has appended nothing begin with this segment. */
export function restartTrackAtSequence(track: StreamTrack, sequenceNumber: number): void {
  track.clearTrack();
  track.headPending = false;
  track.sharedNumber = sequenceNumber;
  track.setNextFragmentForTime(Number.POSITIVE_INFINITY);
  track.processor.pendingStartTime = track.headStartTime;
  // The next request fetches the segment after this number.
  track.nextFragment!.sequenceNumber = sequenceNumber - 1;
}

/**
 * Gives the segments that have arrived their real times. They were requested before these were known, so a seek to them
 * would fetch them again.
 */
function correctTimes({ representation: { index }, lastAppended, processor }: StreamTrack): void {
  for (const piece of [lastAppended, ...processor.getQueuedInfos()]) {
    const sequenceNumber = piece?.sequenceNumber ?? -1;
    const duration = index.getDuration(sequenceNumber);
    const startTime = index.getSegmentStartTime(sequenceNumber);
    if (duration) piece?.copyFragmentTiming({ sequenceNumber, startTime, duration });
  }
}

function getHeadStart({ representation, headSequenceNumber }: StreamTrack): number {
  return representation.index.getSegmentStartTime(headSequenceNumber);
}

function getHeadEnd(track: StreamTrack): number {
  return getHeadStart(track) + track.representation.index.getDuration(track.headSequenceNumber);
}
