import { nowMs } from '../../base/page/page-clock';
import { cdnHostWithoutAlr } from '../../base/page/service-settings';
import type { BegunFile, EarlyAnswer, EarlyPicture, MediaAnswer } from '../../media/early-picture';
import { getFormatId } from '../../media/format-id';
import { getAudioStep } from '../../streaming/buffers/audio-step';
import { FIRST_REQUEST_SECONDS, MIN_REQUEST_BYTES } from '../../streaming/requests/request-sizer';
import type { DescribedFormat } from './first-media';

/** Requests the first media as the player would, and appends it until the player takes over. */
export class EarlyMedia implements EarlyPicture {
  readonly answers = new Map<string, EarlyAnswer>();
  readonly element: HTMLVideoElement;
  readonly mediaSource: MediaSource;
  files: BegunFile[] = [];
  isElementTaken = false;
  /**
   * Resolves when the answer to the request for the picture begins to arrive. The value is false if the answer contains
   * no media.
   */
  readonly whenBegun: Promise<boolean>;
  /** Bytes of the picture that have arrived, and when the last of them did, as returned by `nowMs`. */
  pictureBytes = 0;
  pictureTime = 0;
  /**
   * Resolves when the picture shows and the video could play, when the rest is left to the player, or when the media
   * source has closed.
   */
  readonly whenOver: Promise<unknown>;
  /** Call this to append no more of the picture. The player then gets the rest of the answer. */
  leaveToPlayer!: () => void;
  private isLeft = false;
  private readonly whenShown: Promise<unknown>;
  private readonly appends: Promise<void>[] = [];
  private hasEnded = false;

  constructor(
    private readonly formats: readonly DescribedFormat[],
    private readonly seconds: number,
    /** Query parameters that identify the playback to media servers. */
    private readonly params: string,
  ) {
    // Sends the requests before anything else, so that the rest of the work is done while their answers are on the way.
    const answers = formats.map((format, i) => this.send(format, i));
    const element = document.createElement('video');
    const mediaSource = new MediaSource();
    this.element = element;
    this.mediaSource = mediaSource;
    const isOpen = hear(mediaSource, 'sourceopen').then(() => this.begin(answers));
    this.whenBegun = Promise.all([answers[0].response, isOpen]).then(([answer]) => bringsMedia(answer));
    this.whenShown = new Promise((resolve) => element.requestVideoFrameCallback(resolve));
    const isPlayable = Promise.all([this.whenShown, hear(element, 'canplay')]);
    const isClosed = hear(mediaSource, 'sourceclose').then(() => this.end());
    const whenLeft = new Promise<void>((resolve) => {
      this.leaveToPlayer = () => {
        this.isLeft = true;
        resolve();
      };
    });
    this.whenOver = Promise.race([isPlayable, isClosed, whenLeft]);
    element.src = URL.createObjectURL(mediaSource);
    element.style.cssText = 'position: absolute; top: 0; left: 0; width: 100%; height: 100%';
    document.body.append(element);
  }

  private begin(answers: readonly EarlyAnswer[]): void {
    const { mediaSource, seconds } = this;
    if (seconds) mediaSource.duration = seconds;
    // Creates both buffers before any media is appended: after that, browsers refuse another one.
    this.files = this.formats.map((format) => ({
      buffer: mediaSource.addSourceBuffer(format.type),
      formatId: getFormatId(format),
      appended: 0,
      headerBytes: getHeaderBytes(format),
    }));
    this.files.forEach((file, i) => {
      this.feed(file, answers[i]).catch(() => {});
    });
  }

  private send(format: DescribedFormat, index: number): EarlyAnswer {
    const base = format.url + (format.url.includes('?') ? '&' : '?');
    const redirects = format.url.includes(cdnHostWithoutAlr) ? '' : 'alr=yes&';
    const url = `${base}${redirects}${this.params}&range=0-${getRequestBytes(format) - 1}&rn=${index}&rbuf=0`;
    const response = fetch(url, { credentials: 'include' }).then(shareBody);
    const answer: EarlyAnswer = { sentTime: nowMs(), response };
    this.answers.set(url, answer);
    // Marks the request as failed. The player then sends one of its own.
    const refuse = () => {
      answer.isRefused = true;
    };
    response.then(({ ok }) => {
      answer.hasCome = true;
      if (!ok) refuse();
    }, refuse);
    return answer;
  }

  private async feed(file: BegunFile, answer: EarlyAnswer): Promise<void> {
    const response = await answer.response;
    if (!bringsMedia(response)) return;
    const reader = response.body!.getReader();
    const isPicture = file === this.files[0];
    let sound: Promise<unknown> = Promise.resolve();
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      const { value } = part;
      if (isPicture) {
        if (this.isLeft) return;
        this.pictureBytes += value.length;
        this.pictureTime = nowMs();
        await this.append(file, value);
        // Once the first picture has arrived, waits until it shows: more media would delay it.
        if (this.element.readyState > HTMLMediaElement.HAVE_CURRENT_DATA) await this.whenShown;
      } else {
        // Reads on without waiting until the sound is appended, which may have to wait for the picture: `endTime` must
        // show the network's speed.
        sound = sound.then(() => this.appendSound(file, value));
        sound.catch(() => {});
      }
    }
    answer.endTime = nowMs();
  }

  /**
   * Appends sound only up to the end of the picture. Beyond that, browsers would play the sound and skip the picture.
   */
  private async appendSound(file: BegunFile, data: Uint8Array<ArrayBuffer>): Promise<void> {
    const [picture] = this.files;
    const { clen, bitrate } = this.formats[1];
    const byteRate = this.seconds ? clen / this.seconds : bitrate / 8;
    for (let rest = data; rest.length; ) {
      const headerRest = file.headerBytes - file.appended;
      while (headerRest <= 0 && getEnd(file) >= getEnd(picture)) {
        await hear(picture.buffer, 'updateend');
        if (this.hasEnded) return;
      }
      const seconds = getAudioStep(getEnd(picture) - getEnd(file));
      const bytes = headerRest > 0 ? headerRest : Math.ceil(seconds * byteRate);
      await this.append(file, rest.subarray(0, bytes));
      rest = rest.subarray(bytes);
    }
  }

  private async append(file: BegunFile, data: Uint8Array<ArrayBuffer>): Promise<void> {
    // An answer may go on behind the requested bytes. What follows them can't be trusted.
    const wanted = data.subarray(0, getRequestBytes(this.formats[this.files.indexOf(file)]) - file.appended);
    if (this.hasEnded || !wanted.length) return;
    const append = appendPart(file, wanted);
    this.appends.push(append.catch(() => {}));
    await append;
  }

  end(): Promise<unknown> {
    this.hasEnded = true;
    for (const { response } of this.answers.values()) {
      response.then(({ body }) => body?.getReader().cancel()).catch(() => {});
    }
    return Promise.all(this.appends);
  }
}

/** Whether the answer contains media. A server may also send a text with the address of another server. */
const bringsMedia = ({ ok, headers }: MediaAnswer) => ok && /^(audio|video)\//.test(headers.get('content-type') ?? '');

/**
 * Returns an answer whose body can be read twice: by the early picture and by the player, each at its own pace. Both
 * get the same data, because copying it would delay the picture.
 */
function shareBody({ ok, status, headers, body }: Response): MediaAnswer {
  const source = body?.getReader();
  if (!source) return { ok, status, headers, body: null };
  const parts: Record<number, ReturnType<typeof source.read> | undefined> = {};
  const getReader = () => {
    let count = 0;
    const read = () => {
      const index = count++;
      const part = parts[index] ?? source.read();
      // Two readers take each part. It is stored for the second one, and then forgotten.
      parts[index] = parts[index] ? undefined : part;
      return part;
    };
    return { read, cancel: (reason?: string) => source.cancel(reason) };
  };
  return { ok, status, headers, body: { getReader } };
}

const hear = (target: EventTarget, type: string) =>
  new Promise((resolve) => target.addEventListener(type, resolve, { once: true }));

/** How many bytes of the file are requested: its headers and the first seconds. */
function getRequestBytes(format: DescribedFormat): number {
  const bytes = Math.ceil(Math.max(MIN_REQUEST_BYTES, (FIRST_REQUEST_SECONDS * format.bitrate) / 8));
  return Math.min(getHeaderBytes(format) + bytes, format.clen);
}

/** Returns the time up to which the browser has the file's media, in seconds. */
const getEnd = ({ buffer: { buffered } }: BegunFile) => (buffered.length ? buffered.end(0) : 0);

/** Appends the part, and adds its size to `file.appended`. Resolves when the buffer has taken the part. */
async function appendPart(file: BegunFile, data: Uint8Array<ArrayBuffer>): Promise<void> {
  file.buffer.appendBuffer(data);
  await hear(file.buffer, 'updateend');
  file.appended += data.length;
}

const getHeaderBytes = ({ index }: DescribedFormat) => Number(index.split('-')[1]) + 1;
