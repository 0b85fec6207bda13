import { Disposable } from '../../../base/events/disposable';
import { addUrlParams } from '../../../base/net/query-strings';
import { sendAjaxRequest } from '../../../base/net/requests';
import { isRefusal } from '../../../base/net/xhr';
import { RetryTimer } from '../../../base/timing/retry-timer';
import { MAX_CAPTION_TRACKS } from '../../../base/values/list-limits';
import type { AudioTrack, CaptionTrack, TranslationLanguage } from '../../../media/language-tracks';
import type { CaptionParser } from '../parsers/caption-parser';

/** The place of a caption segment in a live stream. Times are milliseconds. */
export interface CaptionSegment {
  readonly start: number;
  /** Milliseconds by which the stream's own times are ahead of the player's. */
  readonly timeOffset: number;
  readonly sequenceNumber: number;
}

export type CaptionCallback = (content: string | Uint8Array, track: CaptionTrack, segment?: CaptionSegment) => void;

/** Lists the caption tracks of one video and fetches them, one at a time. */
export abstract class CaptionTrackSource extends Disposable {
  readonly trackList = new CaptionTrackList();
  translationLanguages: readonly TranslationLanguage[] = [];
  /** The parser of the current track. The track's first content chooses it. */
  parser: CaptionParser | null = null;
  /** Whether the track list has loaded. */
  isListed = false;

  /**
   * Loads the list of tracks. `forBrowser`: lists them in a format that media elements can read. If loading fails,
   * `onListed` isn't called.
   */
  abstract fetchTrackList(onListed: () => void, forBrowser: boolean, audioTrack: AudioTrack | null): void;
  abstract fetchTrack(track: CaptionTrack, onContent: CaptionCallback): void;

  /** Returns the address of the track's file. Returns an empty text if the track isn't a single file. */
  getTrackUrl(_track: CaptionTrack): string {
    return '';
  }

  /** Cancels the running request. */
  cancel(): void {
    this.parser = null;
  }

  /** Returns true once after an interruption such as a seek: the next content then doesn't continue the last one. */
  takeResetFlag(): boolean {
    return false;
  }

  protected override releaseResources(): void {
    this.cancel();
    super.releaseResources();
  }
}

/** Milliseconds without data after which a file is requested once more. After each further request, twice as many. */
const FIRST_SILENCE = 15_000;
const LONGEST_SILENCE = 120_000;

/** Fetches each track as one text. Repeats the request for as long as the network or the service is down or silent. */
export abstract class CaptionFileSource extends CaptionTrackSource {
  /** The running requests for the file, newest first. If one gets no answer in time, it goes on beside the next one. */
  private requests: (XMLHttpRequest | undefined)[] = [];
  private sendRequest = () => {};
  private readonly retryTimer = this.registerDisposable(new RetryTimer(() => this.sendRequest()));

  fetchTrack(track: CaptionTrack, onContent: CaptionCallback): void {
    this.send(this.getTrackUrl(track), (text) => onContent(text, track));
  }

  protected send(url: string, onSuccess: (text: string) => void): void {
    this.cancel();
    let count = 0;
    let nextSilence = FIRST_SILENCE;
    this.sendRequest = () => {
      // Gives the request its own address if another one is running: browsers would let it wait for that one to end.
      const address = this.requests.length ? addUrlParams(url, { retry: count }) : url;
      const silence = nextSilence;
      nextSilence = Math.min(2 * silence, LONGEST_SILENCE);
      count++;
      const request = sendAjaxRequest(address, {
        method: 'GET',
        format: 'RAW',
        withCredentials: true,
        onSuccess: ({ responseText }) => {
          this.cancel();
          onSuccess(responseText);
        },
        onError: ({ status }) => {
          // This also runs after a cancelled request. Retries neither that nor a request that the service has rejected.
          if (request !== this.requests[0]) return;
          this.requests.shift();
          nextSilence = FIRST_SILENCE;
          if (isRefusal(status)) this.retryTimer.stop();
          else this.retryTimer.startAfterFailure();
        },
      });
      request?.addEventListener('progress', () => {
        // The text of an error is no answer: an earlier request may still succeed.
        if (request.status !== 200) return;
        this.keepRequests(request);
        this.retryTimer.start(silence);
      });
      this.keepRequests(request, ...this.requests.slice(0, 1));
      this.retryTimer.start(silence);
    };
    this.sendRequest();
  }

  /** Cancels all other requests. */
  private keepRequests(...kept: (XMLHttpRequest | undefined)[]): void {
    const { requests } = this;
    this.requests = kept;
    for (const request of requests) if (!kept.includes(request)) request?.abort();
  }

  override cancel(): void {
    super.cancel();
    this.keepRequests();
    this.retryTimer.stop();
    this.retryTimer.failureCount = 0;
  }
}

/** A track as pages and menus describe it. Only the language code is required. */
export interface TrackRecord {
  readonly languageCode?: unknown;
  readonly languageName?: unknown;
  readonly kind?: unknown;
  readonly name?: unknown;
  readonly vss_id?: unknown;
  readonly translationLanguage?: object;
}

export class CaptionTrackList {
  // Keys are the tracks as texts, which are equal if the tracks look the same to the viewer.
  private readonly ordinary = new Map<string, CaptionTrack>();
  private readonly automatic = new Map<string, CaptionTrack>();

  /** Adds the track, unless the list has one that looks the same to the viewer. */
  addTrack(track: CaptionTrack): void {
    const tracks = track.kind === 'asr' ? this.automatic : this.ordinary;
    const key = String(track);
    if (tracks.size < MAX_CAPTION_TRACKS && !tracks.has(key)) tracks.set(key, track);
  }

  listTracks(includeAutomatic: boolean): CaptionTrack[] {
    const tracks = Array.from(this.ordinary.values());
    return includeAutomatic ? [...tracks, ...Array.from(this.automatic.values())] : tracks;
  }

  /** Returns the track of this language whose other fields match the record best. */
  findTrack(record: TrackRecord): CaptionTrack | null {
    const matches = this.listTracks(true).filter(({ languageCode }) => languageCode === record.languageCode);
    const scores = matches.map((track) => countAgreements(track, record));
    const best = matches[scores.indexOf(Math.max(...scores))];
    if (!best) return null;
    return record.translationLanguage ? best.withTranslationLanguage(record.translationLanguage) : best;
  }
}

function countAgreements({ languageName, kind, name, vssId }: CaptionTrack, record: TrackRecord): number {
  return [
    languageName === record.languageName,
    kind === record.kind,
    name === record.name,
    vssId === record.vss_id,
  ].filter(Boolean).length;
}
