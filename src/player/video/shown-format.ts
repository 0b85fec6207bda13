import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from '../../base/timing/timers';
import { HAVE_CURRENT_DATA } from '../../media/element/media-element';
import type { MediaFormat } from '../../media/media-format';
import type { PlayerContext } from './player-context';

/** Milliseconds. The timer waits at least this long, because the clocks of timers and media differ a little. */
const SHORTEST_WAIT = 20;
/** Seconds by which the picture can be ahead of the reported position. This happens mostly after waiting for media. */
const PICTURE_LEAD = 0.5;

/** Finds out which format is on the screen. A format that is being fetched now may be shown only minutes later. */
export class ShownFormat {
  /**
   * The format on the screen. Undefined until there is media at the current position. In a live stream that is about to
   * begin, the format with which it begins.
   */
  private format: MediaFormat | undefined;
  private boundaryTimer: TimerHandle | undefined;

  constructor(private readonly player: PlayerContext) {}

  /** Returns the format on the screen. While this is unknown, returns the format that is being fetched. */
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

  /**
   * Finds out the format at the current position, and again when playback reaches another one. `hasNewPicture` means
   * that the size of the picture has changed.
   */
  follow(hasNewPicture = false): void {
    clearGuardedTimeout(this.boundaryTimer);
    const { mediaElement: element, resources, videoData } = this.player;
    if (!element) return;
    // The element of a live stream goes to the first media only after that was appended.
    const isBeginning = videoData.isLivePlayback && !this.format && element.getReadyState() < HAVE_CURRENT_DATA;
    // During a seek, the old picture stays on the screen, and so does its format.
    if (element.isSeeking() && !hasNewPicture && !isBeginning) return;
    const previous = this.get();
    const track = resources.loader?.videoTrack;
    if (track) {
      const appended = track.appendedFormats;
      const time = element.getCurrentTime();
      const boundary = appended.getNextBoundary(time);
      const next = boundary < time + PICTURE_LEAD ? appended.getFormatAt(boundary) : undefined;
      // The first media may still wait for its init segment to be appended.
      const getFirst = () => appended.getFormatAt(boundary) ?? track.processor.peekFirstOutput()?.info.stream.info;
      const current = appended.getFormatAt(time) ?? (isBeginning ? getFirst() : undefined);
      if (current) this.choose([current, next, this.format, ...appended.getFormats()]);
      if (!element.isPaused()) this.followAfter((boundary - time) / (element.getPlaybackRate() || 1));
    } else if (!videoData.formatSet?.isAdaptive() && element.getReadyState() >= HAVE_CURRENT_DATA) {
      this.format = videoData.videoFormat;
    }
    if (this.get() !== previous) this.player.publish('internalvideoformatchange', videoData, false);
  }

  /**
   * Chooses the first of these formats whose size the picture has. If none has this size, takes the first one, which is
   * the format at the position.
   */
  private choose(formats: [current: MediaFormat, ...others: (MediaFormat | undefined)[]]): void {
    const picture = this.player.getVideoElement();
    const hasPictureSize = (format?: MediaFormat) =>
      format?.video?.width === picture?.videoWidth && format?.video?.height === picture?.videoHeight;
    this.format = formats.find(hasPictureSize) ?? formats[0];
  }

  private followAfter(seconds: number): void {
    if (!Number.isFinite(seconds)) return;
    this.boundaryTimer = setGuardedTimeout(() => this.follow(), Math.max(1000 * seconds, SHORTEST_WAIT));
  }
}
