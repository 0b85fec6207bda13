import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from '../../base/timing/timers';
import { HAVE_CURRENT_DATA } from '../../media/element/media-element';
import type { MediaFormat } from '../../media/media-format';
import type { PlayerContext } from './player-context';

/** Milliseconds. The clocks of timers and media differ a little. */
const SHORTEST_WAIT = 20;
/** Seconds that the picture can be ahead of the position, mostly after waiting for media. */
const PICTURE_LEAD = 0.5;

/** Knows which format the picture has. What was asked for last lies further on in the buffer, often by minutes. */
export class ShownFormat {
  /** Unknown until the media at the position is there. */
  private format: MediaFormat | undefined;
  private boundaryTimer: TimerHandle | undefined;

  constructor(private readonly player: PlayerContext) {}

  /** While nothing can be shown, the format that was asked for counts. */
  get(): MediaFormat | undefined {
    return this.format ?? this.player.videoData.videoFormat;
  }

  isKnown(): boolean {
    return this.format !== undefined;
  }

  reset(): void {
    clearGuardedTimeout(this.boundaryTimer);
    this.format = undefined;
  }

  /** Looks at the position now, and again where playback enters another format. `hasNewPicture`: its size has changed. */
  follow(hasNewPicture = false): void {
    clearGuardedTimeout(this.boundaryTimer);
    const { mediaElement: element, resources, videoData } = this.player;
    // During a seek the old picture stays.
    if (!element || (element.isSeeking() && !hasNewPicture)) return;
    const previous = this.get();
    const appended = resources.loader?.videoTrack?.appendedFormats;
    if (appended) {
      const time = element.getCurrentTime();
      const boundary = appended.getNextBoundary(time);
      const next = boundary < time + PICTURE_LEAD ? appended.getFormatAt(boundary) : undefined;
      this.choose(appended.getFormatAt(time), next);
      if (!element.isPaused()) this.followAfter((boundary - time) / (element.getPlaybackRate() || 1));
    } else if (!videoData.formatSet?.isAdaptive() && element.getReadyState() >= HAVE_CURRENT_DATA) {
      this.format = videoData.videoFormat;
    }
    if (this.get() !== previous) this.player.publish('internalvideoformatchange', videoData, false);
  }

  /** The position decides, unless the picture still, or already, has the size of a neighbour. */
  private choose(current: MediaFormat | undefined, next: MediaFormat | undefined): void {
    if (!current) return;
    const picture = this.player.getVideoElement();
    const hasPictureSize = (format?: MediaFormat) =>
      format?.video?.width === picture?.videoWidth && format?.video?.height === picture?.videoHeight;
    this.format = [current, next, this.format].find(hasPictureSize) ?? current;
  }

  private followAfter(seconds: number): void {
    if (!Number.isFinite(seconds)) return;
    this.boundaryTimer = setGuardedTimeout(() => this.follow(), Math.max(1000 * seconds, SHORTEST_WAIT));
  }
}
