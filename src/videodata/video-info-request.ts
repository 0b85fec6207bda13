import { logError, wrapWithErrorLogging } from '../base/logging/error-log';
import { type ErrorDetails, PlaybackError } from '../base/logging/error-with-details';
import { recordCsiTick, tickVideoToAd } from '../base/logging/latency-timing';
import { type PromiseAjaxError, sendPromiseRequest } from '../base/net/promise-requests';
import { addUrlParams, parseQueryString } from '../base/net/query-strings';
import { type RequestOptions, sendAjaxRequest } from '../base/net/requests';
import { nowMs } from '../base/page/page-clock';
import { RetryTimer } from '../base/timing/retry-timer';
import { fetchFollowingRedirects } from '../media/manifest/mpd-request';
import { isAbsent, type PlayerArgs } from './argument-parsers';
import { mayBeCut, namesFormats, takeEarlyVideoInfo } from './early-video-info';
import { warnUnknownHouseBrandVars } from './house-brand-arguments';
import { findPlayerResponse } from './player-response';
import type { VideoDataQuestions } from './video-data-questions';

const RETRY_DELAY_MS = 5000;
/**
 * If the network fails the first request within this time, the request is repeated after `EARLY_RETRY_DELAY_MS`. So it is
 * after an incomplete answer.
 */
const BRIEF_FAILURE_MS = 1000;
const EARLY_RETRY_DELAY_MS = 500;

/** The answer doesn't replace these arguments if the video has them already. */
const PRESERVED_ARGUMENTS = [
  'oauth_token',
  'zpc_buy_url',
  'zpc_full_video_message',
  'zpc_item_thumbnail',
  'zpc_item_title',
  'zpc_item_url',
  'zpc_module',
  'zpc_offer_button_text',
  'zpc_offer_button_formatted_text',
  'zpc_offer_description',
  'zpc_offer_headline',
  'zpc_offer_id',
  'zpc_offer_type',
  'zpc_overlay_timeout',
  'zpc_preview',
  'zpc_signin_message',
  'zpc_vid',
];

/** The video whose information is requested. */
interface RequestingVideo extends VideoDataQuestions {
  setData(args: PlayerArgs): void;
  notifyDataLoaded(): void;
}

/** Where and how a video's information is requested. */
export interface VideoInfoSettings {
  url: string;
  maxRetries: number;
  timeoutMs: number;
  withCredentials: boolean;
  sendVisitorIdHeader: boolean;
  usePromiseRequest: boolean;
  checkHouseBrandVars: boolean;
  /** Whether the answer's data is copied into the video's data even if its status is "fail". */
  setDataOnFail: boolean;
}

function tick(name: string): void {
  recordCsiTick(name);
  tickVideoToAd(name);
}

/** Requests a video's information from the service, if its arguments describe no formats. */
export class VideoInfoRequest {
  /** The settings of the latest request. Undefined if there was none, because the video's own arguments were enough. */
  settings: VideoInfoSettings | undefined;
  /** How many times the request was sent again, without the early repetition. */
  private videoInfoRetryCount = 0;
  private videoInfoSendTime = 0;
  private hasRepeatedEarly = false;
  private hasGotIncomplete = false;
  private readonly videoInfoRetryTimer: RetryTimer;

  constructor(private readonly video: RequestingVideo) {
    this.videoInfoRetryTimer = video.registerDisposable(new RetryTimer(() => this.send(), RETRY_DELAY_MS));
  }

  start(settings: VideoInfoSettings): void {
    this.settings = settings;
    this.send();
  }

  private send(): void {
    const settings = this.settings!;
    const url = this.buildUrl(settings);
    const options = this.buildOptions(settings);
    let earlyAnswer = takeEarlyVideoInfo(url);
    if (earlyAnswer || settings.usePromiseRequest) {
      const ask = (target: string, targetOptions: RequestOptions) => {
        const answer = earlyAnswer ?? sendPromiseRequest(target, targetOptions);
        earlyAnswer = undefined;
        return answer;
      };
      fetchFollowingRedirects(ask, url, options).then(
        wrapWithErrorLogging((request) => this.onVideoInfoResponse(request)),
        wrapWithErrorLogging((error: PromiseAjaxError) => this.onVideoInfoError(error.request)),
      );
    } else {
      sendAjaxRequest(url, {
        ...options,
        onSuccess: (request) => this.onVideoInfoResponse(request),
        onError: (request) => this.onVideoInfoError(request),
        onTimedOut: (request) => this.onVideoInfoError(request),
      });
    }
    tick('vir');
    this.videoInfoSendTime = nowMs();
  }

  private buildUrl({ url }: VideoInfoSettings): string {
    const params: PlayerArgs = {};
    if (this.videoInfoRetryCount) params.playerretry = this.videoInfoRetryCount;
    if (this.video.isPreload) params.preload = 1;
    return addUrlParams(url, params);
  }

  private buildOptions({ sendVisitorIdHeader, timeoutMs, withCredentials }: VideoInfoSettings): RequestOptions {
    const { visitorData } = this.video;
    const options: RequestOptions = { format: 'RAW', method: 'GET', timeout: timeoutMs, withCredentials };
    if (sendVisitorIdHeader && visitorData) options.headers = { 'X-Norb-Visitor-Id': visitorData };
    return options;
  }

  private onVideoInfoResponse(request: XMLHttpRequest): void {
    const { video } = this;
    if (video.isDisposed()) return;
    const { responseText } = request;
    const answer = parseAnswer(responseText);
    if (!answer) {
      this.onVideoInfoError(request);
      return;
    }
    const mayRepeat = !this.hasGotIncomplete && this.videoInfoRetryCount < this.settings!.maxRetries;
    if (mayRepeat && isIncomplete(answer, responseText)) {
      // The next answer is taken as it is: the service may have no more to say.
      this.hasGotIncomplete = true;
      this.videoInfoRetryCount++;
      this.videoInfoRetryTimer.start(EARLY_RETRY_DELAY_MS);
      return;
    }
    video.isLoading = false;
    try {
      this.takeAnswer(answer);
    } catch (error) {
      logError(error);
      video.publish('dataloaderror', new PlaybackError('player.exception', true, { backend: 'gvi' }));
    }
  }

  private takeAnswer(answer: PlayerArgs): void {
    const { video } = this;
    const { checkHouseBrandVars, setDataOnFail } = this.settings!;
    if (checkHouseBrandVars) warnUnknownHouseBrandVars(answer);
    if (answer.status === 'fail') {
      if (setDataOnFail) video.setData(answer);
      video.publish('onStatusFail', answer);
      return;
    }

    tick('virc');
    for (const name of PRESERVED_ARGUMENTS) {
      if (!isAbsent(video.playerArgs[name])) answer[name] = video.playerArgs[name];
    }
    video.setData(answer);
    if (video.hasPlayableContent()) video.notifyDataLoaded();
    else {
      const details = { successButUnplayable: '1' };
      video.publish('dataloaderror', new PlaybackError('manifest.net.retryexhausted', true, details));
    }
  }

  /**
   * Publishes the error. Unless all retries are used up, also sends the request again after some seconds. `isLoading`
   * stays true, so that nobody else sends it meanwhile.
   */
  private onVideoInfoError(request?: XMLHttpRequest): void {
    const { video } = this;
    if (video.isDisposed()) return;
    const { maxRetries, url } = this.settings!;
    const status = request ? request.status : -1;
    const isExhausted = this.videoInfoRetryCount >= maxRetries || status === 400;
    let errorCode = status > 200 ? 'manifest.net.badstatus' : 'manifest.net.connect';
    const ms = nowMs() - this.videoInfoSendTime;
    const details: ErrorDetails = { backend: 'gvi', rc: status, rt: (ms / 1000).toFixed(3) };

    if (!isExhausted) {
      this.planRetry(status === 0 && ms < BRIEF_FAILURE_MS);
    } else if (maxRetries > 0) {
      errorCode = 'manifest.net.retryexhausted';
      details.urllen = String(url.length);
    }
    video.publish('dataloaderror', new PlaybackError(errorCode, isExhausted, details));
  }

  private planRetry(isBriefFailure: boolean): void {
    const isFirst = this.videoInfoRetryCount === 0;
    if (isFirst && isBriefFailure && !this.hasRepeatedEarly) {
      this.hasRepeatedEarly = true;
      this.videoInfoRetryTimer.start(EARLY_RETRY_DELAY_MS);
      return;
    }
    // The early repetition doesn't delay the next one.
    this.videoInfoRetryTimer.start(RETRY_DELAY_MS - (isFirst && this.hasRepeatedEarly ? EARLY_RETRY_DELAY_MS : 0));
    this.videoInfoRetryCount++;
  }
}

/**
 * Returns the arguments in the answer. Null if it is empty, damaged or another page, such as the login page of a public
 * network.
 */
function parseAnswer(text: string): PlayerArgs | null {
  try {
    // Removes blanks and "&" from the start, where the answer may have them. The first name may also be escaped, so the
    // next line allows "%".
    const query = text.trim().replace(/^[?&]+/, '');
    const answer: PlayerArgs = /^[\w.%-]+[=&]/.test(query) ? parseQueryString(query) : {};
    return answer.status || answer.player_response || namesFormats(answer) ? answer : null;
  } catch {
    return null;
  }
}

/** Whether the answer seems to lack something that makes the video playable, or playable in all qualities. */
function isIncomplete(answer: PlayerArgs, text: string): boolean {
  if (answer.status === 'fail') return false;
  // Only the formats of a live stream name the length of their segments.
  const isLive = String(answer.adaptive_fmts).includes('target_duration_sec=');
  if (isLive && isAbsent(answer.live_playback)) return true;
  const hasFormats = namesFormats(answer);
  if (hasFormats && !mayBeCut(text)) return false;
  const response = findPlayerResponse(answer);
  return !response || (!hasFormats && (response.playabilityStatus?.status ?? 'OK') === 'OK');
}
