import { Disposable } from '../base/events/disposable';
import { OneShotTimer } from '../base/timing/timers';
import type { MediaTime } from '../media/time-lines';
import type { StreamTrack } from './buffers/stream-track';
import type { LoaderContext } from './loader-context';
import { getPictureReadaheadSeconds } from './requests/readahead-limits';

/**
 * The timer for `signalEnd` starts when a track will end within this many seconds. The position is updated more often
 * than that, so no end is missed.
 */
const LOOK_AHEAD = 1;
/**
 * `signalEnd` runs this many seconds before the track ends. The element has then read the whole track, but hasn't
 * stalled yet.
 */
const MARGIN = 0.12;
const SEEK_RETRY_MS = 100;

/**
 * If the audio ends long before the video, or the video before the audio, media elements stop there until they know
 * that the shorter track has ended. This class tells them, by ending the media source for an instant.
 */
export class EarlyEnd extends Disposable {
  private time: MediaTime = Number.NaN;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.signalEnd()));

  constructor(private readonly loader: LoaderContext) {
    super();
  }

  /** Starts the timer if a track ends soon. Call with each update of the position. */
  look(time: MediaTime): void {
    const isStanding = time === this.time;
    this.time = time;
    const track = this.findTrack();
    if (!track) return;
    const seconds = track.buffered.getFinalEnd() - time;
    if (seconds > LOOK_AHEAD || (seconds < 0 && !isStanding)) return;
    this.timer.start((1000 * Math.max(0, seconds - MARGIN)) / this.loader.requestSizer.playbackRate);
  }

  /** Returns the track that is buffered to its end, if the other one goes on; undefined if there is none. */
  private findTrack(): StreamTrack | undefined {
    const { audioTrack, mediaSource, videoTrack } = this.loader;
    if (!mediaSource?.isMediaSourceOpen()) return undefined;
    const tracks = [audioTrack, videoTrack];
    // The longer track must go on for this many seconds. If less is left, the element has read that track to its end,
    // too, and would end playback.
    const seconds = 2 * getPictureReadaheadSeconds(videoTrack.representation.info);
    const isMoreThere = tracks.some(({ buffered }) => buffered.getSecondsAfter(this.time) > seconds);
    return isMoreThere ? tracks.find(({ buffered }) => buffered.isCompleteFrom(this.time)) : undefined;
  }

  /**
   * Tells the element that the track has ended. If this comes too early, the element stalls, and the next call of
   * `look` starts the timer again.
   */
  private signalEnd(): void {
    // During a seek, the element may miss the signal, so it is sent a second time.
    if (this.loader.awaitsPicture) this.timer.start(SEEK_RETRY_MS);
    const { mediaSource: source } = this.loader;
    const track = this.findTrack();
    if (!track || !source || source.isSourceBufferUpdating()) return;
    const { mediaSource } = source;
    const { duration } = mediaSource;
    mediaSource.endOfStream();
    // Setting the offset opens the source again, before anybody notices its end or its shorter duration.
    const buffer = this.loader.getSourceBuffer(track)!;
    buffer.setTimestampOffset(buffer.getTimestampOffset());
    source.setDuration(duration);
  }
}
