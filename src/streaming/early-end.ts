import { Disposable } from '../base/events/disposable';
import { OneShotTimer } from '../base/timing/timers';
import type { MediaTime } from '../media/time-lines';
import type { StreamTrack } from './buffers/stream-track';
import type { LoaderContext } from './loader-context';
import { getPictureReadaheadSeconds } from './requests/readahead-limits';

/** Seconds. The next update of the position comes sooner. */
const LOOK_AHEAD = 1;
/** By now elements have read all that there is, and don't wait yet. */
const MARGIN = 0.12;
const SEEK_RETRY_MS = 100;

/** Sound or picture ends long before the other: elements play on only when they know that no more of it will follow. */
export class EarlyEnd extends Disposable {
  private time: MediaTime = Number.NaN;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.pass()));

  constructor(private readonly loader: LoaderContext) {
    super();
  }

  /** Due with each update of the position. */
  look(time: MediaTime): void {
    const isStanding = time === this.time;
    this.time = time;
    const track = this.findTrack();
    if (!track) return;
    const seconds = track.buffered.getFinalEnd() - time;
    if (seconds > LOOK_AHEAD || (seconds < 0 && !isStanding)) return;
    this.timer.start((1000 * Math.max(0, seconds - MARGIN)) / this.loader.requestSizer.playbackRate);
  }

  /** The track that is over soon, while the other goes on. */
  private findTrack(): StreamTrack | undefined {
    const { audioTrack, mediaSource, videoTrack } = this.loader;
    if (!mediaSource?.isMediaSourceOpen()) return undefined;
    const tracks = [audioTrack, videoTrack];
    // An element that has read all of the other track, too, would end.
    const seconds = 2 * getPictureReadaheadSeconds(videoTrack.representation.info);
    const isMoreThere = tracks.some(({ buffered }) => buffered.getSecondsAfter(this.time) > seconds);
    return isMoreThere ? tracks.find(({ buffered }) => buffered.isCompleteFrom(this.time)) : undefined;
  }

  /** Where this comes too early, the next update of the position finds the element standing. */
  private pass(): void {
    // An element that seeks hears of it only at one moment of its way.
    if (this.loader.awaitsPicture) this.timer.start(SEEK_RETRY_MS);
    const { mediaSource: source } = this.loader;
    const track = this.findTrack();
    if (!track || !source || source.isSourceBufferUpdating()) return;
    const { mediaSource } = source;
    const { duration } = mediaSource;
    mediaSource.endOfStream();
    // That opens the source again, before anybody hears of an end, or of the duration that it had.
    const buffer = this.loader.getSourceBuffer(track)!;
    buffer.setTimestampOffset(buffer.getTimestampOffset());
    source.setDuration(duration);
  }
}
