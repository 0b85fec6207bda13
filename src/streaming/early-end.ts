import { Disposable } from '../base/events/disposable';
import { OneShotTimer } from '../base/timing/timers';
import type { MediaTime } from '../media/time-lines';
import type { StreamTrack } from './buffers/stream-track';
import type { LoaderContext } from './loader-context';
import { getPictureReadaheadSeconds } from './requests/readahead-limits';

/** The timer is set when a track ends within this many seconds. Position updates come more often. */
const LOOK_AHEAD = 1;
/** Seconds before the track's end at which `pass` runs: the element has read all of it, but isn't waiting yet. */
const MARGIN = 0.12;
const SEEK_RETRY_MS = 100;

/**
 * If sound or picture ends long before the other, elements stop there until they know that no more of it follows. This
 * class tells them, by ending the media source for an instant.
 */
export class EarlyEnd extends Disposable {
  private time: MediaTime = Number.NaN;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.pass()));

  constructor(private readonly loader: LoaderContext) {
    super();
  }

  /** Call with each update of the position. */
  look(time: MediaTime): void {
    const isStanding = time === this.time;
    this.time = time;
    const track = this.findTrack();
    if (!track) return;
    const seconds = track.buffered.getFinalEnd() - time;
    if (seconds > LOOK_AHEAD || (seconds < 0 && !isStanding)) return;
    this.timer.start((1000 * Math.max(0, seconds - MARGIN)) / this.loader.requestSizer.playbackRate);
  }

  /** The track that is buffered to its end, while the other goes on; undefined if there is none. */
  private findTrack(): StreamTrack | undefined {
    const { audioTrack, mediaSource, videoTrack } = this.loader;
    if (!mediaSource?.isMediaSourceOpen()) return undefined;
    const tracks = [audioTrack, videoTrack];
    // With less than this left of the other track, the element would have read all of it, too, and would end.
    const seconds = 2 * getPictureReadaheadSeconds(videoTrack.representation.info);
    const isMoreThere = tracks.some(({ buffered }) => buffered.getSecondsAfter(this.time) > seconds);
    return isMoreThere ? tracks.find(({ buffered }) => buffered.isCompleteFrom(this.time)) : undefined;
  }

  /** If this runs too early, the element stalls, and the next `look` schedules it again. */
  private pass(): void {
    // While a seek runs, the element may miss the signal: it is sent again.
    if (this.loader.awaitsPicture) this.timer.start(SEEK_RETRY_MS);
    const { mediaSource: source } = this.loader;
    const track = this.findTrack();
    if (!track || !source || source.isSourceBufferUpdating()) return;
    const { mediaSource } = source;
    const { duration } = mediaSource;
    mediaSource.endOfStream();
    // Setting the offset reopens the source, before anybody notices its end or its shorter duration.
    const buffer = this.loader.getSourceBuffer(track)!;
    buffer.setTimestampOffset(buffer.getTimestampOffset());
    source.setDuration(duration);
  }
}
