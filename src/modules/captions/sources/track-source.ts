import { Disposable } from '../../../base/events/disposable';
import { sendAjaxRequest } from '../../../base/net/requests';
import { RetryTimer } from '../../../base/timing/retry-timer';
import type { AudioTrack, CaptionTrack, TranslationLanguage } from '../../../media/language-tracks';
import type { CaptionParser } from '../parsers/caption-parser';

/** Where in a live stream a piece of captions belongs. Times are milliseconds. */
export interface CaptionSegment {
  readonly start: number;
  /** How far the times that the stream itself tells are ahead of the player's. */
  readonly timeOffset: number;
  readonly sequenceNumber: number;
}

export type CaptionCallback = (content: string | Uint8Array, track: CaptionTrack, segment?: CaptionSegment) => void;

/** Lists the caption tracks of one video and fetches them, one at a time. */
export abstract class CaptionTrackSource extends Disposable {
  readonly trackList = new CaptionTrackList();
  translationLanguages: readonly TranslationLanguage[] = [];
  /** Chosen by the first content of a track, for all of it. */
  parser: CaptionParser | null = null;
  /** The list has come. */
  isListed = false;

  /** With `forBrowser` the tracks are those that a media element can read. Nobody hears of a list that doesn't come. */
  abstract fetchTrackList(onListed: () => void, forBrowser: boolean, audioTrack: AudioTrack | null): void;
  abstract fetchTrack(track: CaptionTrack, onContent: CaptionCallback): void;

  /** Empty where a track isn't one file. */
  getTrackUrl(_track: CaptionTrack): string {
    return '';
  }

  /** Gives up what is on its way. */
  cancel(): void {
    this.parser = null;
  }

  /** Answers once that the content to come doesn't continue the last one. */
  takeResetFlag(): boolean {
    return false;
  }

  protected override releaseResources(): void {
    this.cancel();
    super.releaseResources();
  }
}

/** Fetches each track as one text, again and again where the network is away or the service down. */
export abstract class CaptionFileSource extends CaptionTrackSource {
  private request: XMLHttpRequest | undefined;
  private sendRequest = () => {};
  private readonly retryTimer = this.registerDisposable(new RetryTimer(() => this.sendRequest()));

  fetchTrack(track: CaptionTrack, onContent: CaptionCallback): void {
    this.send(this.getTrackUrl(track), ({ responseText }) => onContent(responseText, track));
  }

  protected send(url: string, onSuccess: (request: XMLHttpRequest) => void): void {
    this.cancel();
    this.sendRequest = () => {
      const request = sendAjaxRequest(url, {
        method: 'GET',
        format: 'RAW',
        withCredentials: true,
        onSuccess: (ended) => {
          this.request = undefined;
          onSuccess(ended);
        },
        onError: ({ status }) => {
          // One that was cancelled ends like one that failed. Only the service knows that there is no such file.
          const isFinal = request !== this.request || (status >= 400 && status < 500);
          if (!isFinal) this.retryTimer.startAfterFailure();
        },
      });
      this.request = request;
    };
    this.sendRequest();
  }

  override cancel(): void {
    super.cancel();
    const { request } = this;
    this.request = undefined;
    request?.abort();
    this.retryTimer.stop();
    this.retryTimer.failureCount = 0;
  }
}

/** A track as pages and menus name it. They may leave out everything but the code. */
export interface TrackRecord {
  readonly languageCode?: unknown;
  readonly languageName?: unknown;
  readonly kind?: unknown;
  readonly name?: unknown;
  readonly vss_id?: unknown;
  readonly translationLanguage?: object;
}

export class CaptionTrackList {
  private readonly ordinary: CaptionTrack[] = [];
  private readonly automatic: CaptionTrack[] = [];

  /** Tracks that look alike to the viewer count as one. */
  addTrack(track: CaptionTrack): void {
    const tracks = track.kind === 'asr' ? this.automatic : this.ordinary;
    if (!tracks.some((known) => known.equals(track))) tracks.push(track);
  }

  listTracks(includeAutomatic: boolean): CaptionTrack[] {
    return includeAutomatic ? [...this.ordinary, ...this.automatic] : this.ordinary.slice();
  }

  /** The one of the language that agrees best with the record. */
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
