import { nowMs } from '../base/page/page-clock';
import { getPageGlobal, setPageGlobal } from '../base/page/page-globals';
import { clearGuardedTimeout, setGuardedTimeout } from '../base/timing/timers';
import { MediaSourceWrapper } from './media-source';
import { type FilePlace, SourceBufferWrapper } from './source-buffers';

/** What an element has told before anybody listened, with the ready state that it had then. */
const toldEvents: readonly [type: string, readyState: number][] = [
  ['loadstart', 0],
  ['durationchange', 1],
  ['loadedmetadata', 1],
  ['loadeddata', 2],
  ['canplay', 3],
];
/** Milliseconds after which the page's request counts as late. */
const PATIENCE = 1000;
/** Its answer may have come already, and the page was too busy to hear of it. */
const LEAST_PATIENCE = 200;
const globalName = 'zv.player.earlyPicture_';
/**
 * Of an address, these name the playback, and the file and bytes that it asks for. All else, from the host to the signature,
 * may differ from one answer about a video to the next.
 */
const namingParameters = ['cpn', 'itag', 'xtags', 'lmt', 'range'];

/** A request that the page has sent before the player was there. */
export interface EarlyMediaRequest {
  /** Milliseconds of the clock. */
  readonly sentTime: number;
  /** Its answer has begun to come. */
  hasCome?: boolean;
  /** When all of it was there. */
  endTime?: number;
  /** The server has none. */
  isRefused?: boolean;
}

export type BodyReader = Pick<ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>>, 'read' | 'cancel'>;

/** What readers of media need of an answer. */
export interface MediaAnswer extends Pick<Response, 'ok' | 'status' | 'headers'> {
  readonly body: { getReader(): BodyReader } | null;
}

export interface EarlyAnswer extends EarlyMediaRequest {
  readonly response: Promise<MediaAnswer>;
}

/** A source buffer with the beginning of a file. */
export interface BegunFile {
  readonly buffer: SourceBuffer;
  readonly formatId: string;
  /** Bytes that it has of the file. */
  appended: number;
  /** With the index, after which the media begins. */
  readonly headerBytes: number;
}

/** The beginning of a video that the page has asked for while the player was on its way, in an element that shows it. */
export interface EarlyPicture {
  readonly element: HTMLVideoElement;
  isElementTaken?: boolean;
  readonly mediaSource: MediaSource;
  /** By address. Who asks for the same media gets them. */
  readonly answers: Map<string, EarlyAnswer>;
  /** The picture, then the sound. */
  readonly files: readonly BegunFile[];
  /** Nobody goes on with answers that are still there. Resolves when nothing more is appended. */
  end(): Promise<unknown>;
}

export function setEarlyPicture(picture: EarlyPicture | undefined): void {
  setPageGlobal(globalName, picture);
}

const getEarlyPicture = () => getPageGlobal<EarlyPicture>(globalName);
/** Until the player plays something. */
export const hasEarlyPicture = () => Boolean(getEarlyPicture());

/**
 * The player's start takes long on a phone. Where a picture shows already, the page must answer in between, so that the
 * step gets a task of its own. Elsewhere that would only delay the picture, and in a hidden page a timer takes a second.
 */
export function runStartStep(step: () => void): void {
  if (hasEarlyPicture() && !document.hidden) setGuardedTimeout(step, 0);
  else step();
}

/** The page's element, out of the page: the player has a place of its own for it. */
export function takeEarlyElement(): HTMLVideoElement | undefined {
  const picture = getEarlyPicture();
  if (!picture || picture.isElementTaken) return undefined;
  picture.isElementTaken = true;
  picture.element.remove();
  picture.element.removeAttribute('style');
  return picture.element;
}

/** For a picture that had better not come. What the player has of it stays there, without its media. */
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
 * Whoever takes the answer learns by `onOther` that another request will bring it: one of this moment, or the early one after
 * all. It tells whether anybody still waits.
 */
export function takeEarlyAnswer(url: string, onOther: (request?: EarlyAnswer) => boolean): EarlyAnswer | undefined {
  const { answers } = getEarlyPicture() ?? {};
  for (const [address, answer] of answers ?? []) {
    if (nameMedia(address) !== nameMedia(url)) continue;
    answers!.delete(address);
    if (answer.isRefused) return undefined;
    return address === url ? answer : { ...answer, response: askAnewWhenLate(answer, url, onOther) };
  }
  return undefined;
}

/** The page's address may be no longer good, or lead to a server that is busy by now. The first good answer counts. */
function askAnewWhenLate(early: EarlyAnswer, url: string, onOther: (request?: EarlyAnswer) => boolean) {
  return new Promise<MediaAnswer>((resolve, reject) => {
    let other: AbortController | undefined;
    let isOver = false;
    const askAnew = () => {
      if (other || !onOther()) return;
      other = new AbortController();
      fetch(url, { credentials: 'include', signal: other.signal }).then((answer) => {
        isOver = true;
        resolve(answer);
      }, reject);
    };
    const timer = setGuardedTimeout(askAnew, Math.max(LEAST_PATIENCE, early.sentTime + PATIENCE - nowMs()));
    early.response.then((answer) => {
      clearGuardedTimeout(timer);
      if (isOver) {
        answer.body
          ?.getReader()
          .cancel()
          .catch(() => {});
      } else if (answer.ok) {
        if (other) onOther(early);
        resolve(answer);
        other?.abort();
      } else askAnew();
    }, askAnew);
  });
}

/** Parameters can stand in the path, too. */
const nameMedia = (url: string) =>
  namingParameters.map((name) => new RegExp(`[?&/]${name}[=/]([^&/]*)`).exec(url)?.[1]).join();

/** For who plays in the page's element what the page has asked for. Whatever else plays there begins anew. */
export function takeEarlyMediaSource(element: HTMLMediaElement): MediaSourceWrapper | undefined {
  const picture = getEarlyPicture();
  if (!picture) return undefined;
  setEarlyPicture(undefined);
  const isWanted = picture.element === element && !picture.answers.size && picture.files.length > 0;
  const hasEnded = picture.end();
  // It would lie over the player.
  if (!picture.isElementTaken) picture.element.remove();
  if (!isWanted || picture.mediaSource.readyState !== 'open') return undefined;
  return new BegunMediaSource(picture, hasEnded);
}

/** Has its source buffers already, with the first media. */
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
 * Passes over what it has already of the file that is appended to it: browsers drop the rest of a picture whose beginning
 * comes again, though it may be playing.
 */
class BegunSourceBuffer extends SourceBufferWrapper {
  /** Where in the file the next append continues; NaN once something else has come. */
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
    // Half an index is of no use.
    const goesOn = position === this.next && appended >= headerBytes;
    const known = goesOn ? Math.max(0, appended - position) : 0;
    // What is there may end amid a frame, which other media doesn't continue.
    if (!goesOn && this.next >= 0) this.abort();
    // Throws when the buffer is full: the same comes again.
    if (known < data.length) super.append(data.subarray(known));
    else setTimeout(() => buffer.dispatchEvent(new Event('updateend')));
    if (goesOn) this.next = isInitSegment ? headerBytes : position + data.length;
  }

  override abort(): void {
    this.next = Number.NaN;
    // Once all media has come nothing is left half done, and browsers refuse.
    if (this.mediaSource.readyState !== 'ended') super.abort();
  }
}
