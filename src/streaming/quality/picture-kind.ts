import type { MediaFormat } from '../../media/media-format';
import type { LoaderContext } from '../loader-context';
import type { RequestScheduler } from '../requests/request-scheduler';
import { PictureReplacement } from './picture-replacement';

/** The video segment that is arriving. */
export interface ArrivingSegment {
  /** Bytes per second of the whole segment. */
  readonly byteRate: number;
  readonly missingBytes: number;
  /** Duration of the whole segment. */
  readonly seconds: number;
  /** By how many seconds the missing bytes lengthen the buffer, if they can be played while they arrive; else 0. */
  readonly missingSeconds: number;
  /** Whether later segments arrive in the same answer, of which nothing can be played until all of it is there. */
  readonly isBundle?: boolean;
}

/** What `LivePicture` and `RecordedPicture` have in common, and what each of them decides in its own way. */
export abstract class PictureKind {
  /** The video may begin with a format if the network carries this share of its rate. */
  abstract readonly startShare: number;
  /** Whether no media is requested while the page fetches something else for which the buffered media lasts. */
  abstract readonly restsForDownloads: boolean;
  /** Media that is buffered beyond the reserve may be used up for a better picture, but not in fewer seconds than this. */
  abstract readonly spendingSeconds: number;
  /** Seconds of buffered media that may be used up for a better picture. Below 0 if less than the reserve is buffered. */
  spareSeconds = 0;
  protected readonly replacement: PictureReplacement;

  constructor(
    protected readonly loader: LoaderContext,
    protected readonly scheduler: RequestScheduler,
  ) {
    this.replacement = new PictureReplacement(loader, scheduler);
  }

  /** Whether an answer that is on its way shows the speed of the network. */
  isMeasurable(): boolean {
    return true;
  }

  /**
   * Whether the next request may use another format, although no picture shows yet. If undefined, that depends on the
   * time of the last switch.
   */
  abstract mayChoose(): boolean | undefined;

  /**
   * How many bytes per second the network may carry at the start. NaN while that is unknown: the requested format then
   * goes on arriving.
   */
  getStartCapacity(): number {
    return this.loader.bandwidthEstimator.arrivals.getCapacity();
  }

  /** Bytes per second that the video needs at its beginning in this format, which is being fetched. */
  abstract getStartByteRate(format: MediaFormat): number;

  /** Returns the segment that is arriving. Undefined if it can't be fetched again. */
  abstract getArrivingSegment(): ArrivingSegment | undefined;

  /** Call before the arriving segment is given up. If it is larger than expected, so are other formats. */
  learnSize(): void {}

  /** Whether the arriving segment can be fetched again in this format now. */
  isReadyFor(_format: MediaFormat): boolean {
    return true;
  }

  /**
   * How many seconds playback can go on with so much buffered picture and sound, less the time in which the next media
   * arrives on a network of this speed.
   */
  abstract getSecondsUntilStop(pictureSeconds: number, soundSeconds: number, byteRate: number): number;

  /**
   * How long the buffered media must last before the page may fetch something else, which takes this many seconds. With
   * less, playback would stop on a network that only just carries the media: what the download costs is never made up for.
   */
  abstract getSecondsForDownload(seconds: number): number;

  /**
   * Which share of the network the next media may use. That is less than 1 if requests wait for their answers, or if the
   * next media has to arrive soon.
   */
  getUsableShare(): number {
    return 1;
  }

  /** How many of the buffered seconds are never used up for a better picture. */
  abstract getReserveSeconds(secondsLeft: number): number;

  /** Whether playback would soon stop with this format, which is being fetched, on a network of this speed. */
  abstract isRunningOut(format: MediaFormat, byteRate: number): boolean;

  /** Fetches buffered media of lower quality again if there is time for that. */
  abstract replaceLowerPicture(): void;
}
