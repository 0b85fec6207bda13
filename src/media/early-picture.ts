import { getPageGlobal, setPageGlobal } from '../base/page/page-globals';
import { runInTask } from '../base/timing/prompt-timer';
import { setGuardedTimeout } from '../base/timing/timers';
import { getFirstGoodAnswer, type OwnRequest } from './first-good-answer';
import { MediaSourceWrapper } from './media-source';
import { type FilePlace, SourceBufferWrapper } from './source-buffers';

/**
 * The element may have fired these events before the player listened. If the element has reached the `readyState`
 * beside an event, that event was fired.
 */
const toldEvents: readonly [type: string, readyState: number][] = [
  ['loadstart', 0],
  ['durationchange', 1],
  ['loadedmetadata', 1],
  ['loadeddata', 2],
  ['canplay', 3],
];
const globalName = 'zv.player.earlyPicture_';
/**
 * The address parameters that identify the playback, the file and its bytes. Addresses of the same media may differ in
 * everything else, from the host to the signature.
 */
const namingParameters = ['cpn', 'itag', 'xtags', 'lmt', 'range'];

/** A media request that the page has sent before the player has loaded. */
export interface EarlyMediaRequest {
  /** When the request was sent, in milliseconds, as returned by `nowMs`. */
  readonly sentTime: number;
  /** Whether the answer has begun to arrive. */
  hasCome?: boolean;
  /** When the whole answer had arrived, in milliseconds, as returned by `nowMs`. */
  endTime?: number;
  /** Whether the request has failed, so that the player must send its own. */
  isRefused?: boolean;
}

export type BodyReader = Pick<ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>>, 'read' | 'cancel'>;

/** Those members of a `Response` that the readers of media use. */
export interface MediaAnswer extends Pick<Response, 'ok' | 'status' | 'headers'> {
  readonly body: { getReader(): BodyReader } | null;
}

export interface EarlyAnswer extends EarlyMediaRequest {
  readonly response: Promise<MediaAnswer>;
}

/** A source buffer that already has the beginning of a file. */
export interface BegunFile {
  readonly buffer: SourceBuffer;
  readonly formatId: string;
  /** How many bytes of the file have been appended. */
  appended: number;
  /** How many bytes the headers (init segment and index) have. The media begins after them. */
  readonly headerBytes: number;
}

/** The first media of a video, requested by the page while the player loads, and an element that shows it. */
export interface EarlyPicture {
  readonly element: HTMLVideoElement;
  isElementTaken?: boolean;
  readonly mediaSource: MediaSource;
  /** The answers to the page's requests, by address. The player takes them if it requests the same media. */
  readonly answers: Map<string, EarlyAnswer>;
  /** First the file of the picture, then that of the sound. */
  readonly files: readonly BegunFile[];
  /** Cancels the answers that nobody has taken. Resolves when no more data is being appended. */
  end(): Promise<unknown>;
}

export function setEarlyPicture(picture: EarlyPicture | undefined): void {
  setPageGlobal(globalName, picture);
}

const getEarlyPicture = () => getPageGlobal<EarlyPicture>(globalName);
/**
 * Whether there is an early picture. False once the player has started to play something, or the picture was dropped.
 */
export const hasEarlyPicture = () => Boolean(getEarlyPicture());

/**
 * Runs one step of the player's start. If an early picture shows, the step runs in a task of its own, so that a slow
 * phone can react to the viewer in between. If not, or if the page is hidden, the step runs at once: a task of its own
 * would only delay it.
 */
export function runStartStep(step: () => void): void {
  if (hasEarlyPicture() && !document.hidden) setGuardedTimeout(step, 0);
  else step();
}

/**
 * Returns the page's element, and removes it from the page, because the player inserts it elsewhere. Undefined if there
 * is none, or if it was already taken.
 */
export function takeEarlyElement(): HTMLVideoElement | undefined {
  const picture = getEarlyPicture();
  if (!picture || picture.isElementTaken) return undefined;
  picture.isElementTaken = true;
  picture.element.remove();
  picture.element.removeAttribute('style');
  return picture.element;
}

/** Ends an early picture that can't be used. If the player already has the element, only the download ends. */
export function dropEarlyPicture(): void {
  const picture = getEarlyPicture();
  if (!picture) return;
  setEarlyPicture(undefined);
  picture.end();
  if (picture.isElementTaken) return;
  const { element } = picture;
  element.remove();
  element.removeAttribute('src');
  element.load();
}

/**
 * If the page has already requested this media, returns the answer, or that to one of the player's own requests if the
 * page's is late or has failed. The player sends those requests only while `isWanted` returns true.
 */
export function takeEarlyAnswer(url: string, own: OwnRequest, isWanted: () => boolean): EarlyAnswer | undefined {
  const { answers } = getEarlyPicture() ?? {};
  for (const [address, answer] of answers ?? []) {
    if (nameMedia(address) !== nameMedia(url)) continue;
    answers!.delete(address);
    if (answer.isRefused) return undefined;
    const ownUrl = address === url ? undefined : url;
    return { ...answer, response: getFirstGoodAnswer(answer, ownUrl, own, isWanted) };
  }
  return undefined;
}

/** Returns the parameters that identify the media of an address. They are in its query or in its path. */
const nameMedia = (url: string) =>
  namingParameters.map((name) => new RegExp(`[?&/]${name}[=/]([^&/]*)`).exec(url)?.[1]).join();

/**
 * Returns the page's media source if the player uses the page's element and has taken all answers. If not, the early
 * picture ends, and the player starts from the beginning.
 */
export function takeEarlyMediaSource(element: HTMLMediaElement): MediaSourceWrapper | undefined {
  const picture = getEarlyPicture();
  if (!picture) return undefined;
  setEarlyPicture(undefined);
  const isWanted = picture.element === element && !picture.answers.size && picture.files.length > 0;
  const hasEnded = picture.end();
  // The player uses another element. Removes this one, which would cover it.
  if (!picture.isElementTaken) picture.element.remove();
  if (!isWanted || picture.mediaSource.readyState !== 'open') return undefined;
  return new BegunMediaSource(picture, hasEnded);
}

/** The page's media source. Its source buffers already exist, and have the first media. */
class BegunMediaSource extends MediaSourceWrapper {
  constructor(
    private readonly picture: EarlyPicture,
    private readonly isIdle: Promise<unknown>,
  ) {
    super(picture.mediaSource, picture.element.src);
  }

  override whenMediaSourceOpen(callback: (wrapper: MediaSourceWrapper) => void): void {
    this.isIdle.then(() => {
      if (this.isDisposed()) return;
      callback(this);
      const { element } = this.picture;
      const told = toldEvents.filter(([, readyState]) => readyState <= element.readyState);
      for (const [type] of told) element.dispatchEvent(new Event(type));
    });
  }

  override createBuffer(mimeType: string): SourceBufferWrapper {
    return new BegunSourceBuffer(this.picture.files[mimeType.startsWith('video') ? 0 : 1], this.mediaSource);
  }
}

/**
 * Skips those bytes of a file that the buffer already has: if the beginning of a picture is appended again, browsers
 * drop the rest of it, even while it plays.
 */
class BegunSourceBuffer extends SourceBufferWrapper {
  readonly begunFormatId = this.file.formatId;
  /**
   * Where in the file the next append must begin to continue the last one. Only then are the bytes skipped that the
   * buffer already has. NaN once something else was appended.
   */
  private next = 0;

  constructor(
    private readonly file: BegunFile,
    private readonly mediaSource: MediaSourceWrapper['mediaSource'],
  ) {
    super(file.buffer);
  }

  override append(data: Uint8Array<ArrayBuffer>, isInitSegment?: boolean, place?: FilePlace): void {
    const { appended, buffer, formatId, headerBytes } = this.file;
    const position = place?.formatId === formatId ? place.position : Number.NaN;
    // Whether the data continues the file. If the buffer has only a part of the headers, the whole file is appended
    // again.
    const goesOn = position === this.next && appended >= headerBytes;
    const known = goesOn ? Math.max(0, appended - position) : 0;
    // Resets the buffer before it gets other media: it may end in the middle of a frame, which other media can't
    // continue.
    if (!goesOn && this.next >= 0) this.abort();
    // Appends the bytes that the buffer doesn't have. Throws if it is full: the caller then appends the same data again
    // later. Empty data that doesn't continue the file is appended, too: it opens a media source that has ended.
    if (known < data.length || !goesOn) super.append(data.subarray(known));
    else runInTask(() => buffer.dispatchEvent(new Event('updateend')));
    if (goesOn) this.next = isInitSegment ? headerBytes : position + data.length;
  }

  override abort(): void {
    this.next = Number.NaN;
    // Once all media has been appended, browsers refuse `abort`. It isn't needed then.
    if (this.mediaSource.readyState !== 'ended') super.abort();
  }
}
