import { Disposable } from '../../../base/events/disposable';
import { logWarning } from '../../../base/logging/error-log';
import { addUrlParams, parseSearchString } from '../../../base/net/query-strings';
import { sendAjaxRequest } from '../../../base/net/requests';
import { OneShotTimer } from '../../../base/timing/timers';
import { PlayerTypes } from '../../../base/values/player-numbers';
import { isLivePlaybackSupported } from '../../../media/mime-support';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { getPlayerConfig, getPlayerRootElement } from '../../../player/modules/player-facade';
import { PlayerListeners } from '../../../player/modules/player-listeners';
import { Layer } from '../../../player/view/layers';
import type { VideoData } from '../../../videodata/video-data';
import type { PlayerResponse } from '../../../videodata/video-record-types';
import { OfflineSlate } from './offline-slate';

const REQUEST_INTERVAL_MS = 15_000;
const REQUEST_TIMEOUT_MS = 10_000;

/**
 * Creates an `OfflineSlate` for each live video: a notice that covers the picture while there is no broadcast. While it
 * is shown, asks the service again and again whether the stream runs.
 */
export class OfflineSlateOwner extends Disposable {
  private readonly playerEvents = this.registerDisposable(new PlayerListeners(this.api));
  private readonly requestTimer = this.registerDisposable(new OneShotTimer(this.requestStatus, 0, this));
  private slate: OfflineSlate | null = null;
  /** The live video for which the slate was created. */
  private videoData: VideoData | null = null;
  /** Whether the service has refused to describe the video once. The second time, the wait ends. */
  private isRefused = false;

  constructor(private readonly api: PlayerModuleApi) {
    super();
    this.playerEvents.listen('videodatachange', () => this.followVideo());
    this.playerEvents.listen('offlineslatestatechange', (isShown) => {
      if (isShown) this.planRequest();
      else this.requestTimer.stop();
    });
    this.followVideo();
  }

  isOfflineSlateShown(): boolean {
    return this.slate?.visible ?? false;
  }

  private followVideo(): void {
    const videoData = this.api.getVideoData(PlayerTypes.Main);
    const isKnownAsLive = videoData?.isLivePlayback && videoData.getPlayerResponse();
    const liveVideo = isKnownAsLive && this.isSlateAllowed() ? videoData : null;
    if (liveVideo === this.videoData) return;
    this.videoData = liveVideo;
    this.isRefused = false;
    this.removeSlate();
    if (!liveVideo) return;
    this.slate = new OfflineSlate(this.api);
    getPlayerRootElement(this.api).insertIntoPlayerLayer(this.slate.element, Layer.Overlay);
    this.tellStatus(liveVideo.getPlayerResponse());
  }

  private isSlateAllowed(): boolean {
    const config = getPlayerConfig(this.api);
    const isOtherTv = config.isTvClient() && !config.isLiveTvClient();
    return config.experiments.isEnabled('live_vesko_v2') && !isOtherTv && isLivePlaybackSupported();
  }

  private removeSlate(): void {
    const wasShown = this.isOfflineSlateShown();
    this.slate?.dispose();
    this.slate = null;
    if (wasShown) this.api.application.events.raiseInternalEvent('offlineslatestatechange', false);
  }

  /** Plans the next request to the service: after the usual interval, or at the announced start if that is earlier. */
  private planRequest(): void {
    const msToStart = 1000 * (this.slate?.getScheduledStart() ?? 0) - Date.now();
    this.requestTimer.start(msToStart > 0 ? Math.min(msToStart, REQUEST_INTERVAL_MS) : REQUEST_INTERVAL_MS);
  }

  /** Requests the video's information again, because it says whether the stream runs. */
  private requestStatus(): void {
    const { videoData } = this;
    if (!videoData) return;
    this.planRequest();
    const { videoId, videoInfoRequest, visitorData } = videoData;
    const { settings } = videoInfoRequest;
    const url = `${getPlayerConfig(this.api).baseZvUrl}get_video_info`;
    sendAjaxRequest(settings?.url ?? addUrlParams(url, { html5: '1', video_id: videoId }), {
      format: 'RAW',
      withCredentials: settings?.withCredentials,
      headers: settings?.sendVisitorIdHeader && visitorData ? { 'X-Norb-Visitor-Id': visitorData } : undefined,
      timeout: REQUEST_TIMEOUT_MS,
      onSuccess: ({ responseText }) => {
        if (videoData === this.videoData) this.takeAnswer(responseText);
      },
      onTimedOut() {},
    });
  }

  private tellStatus(response: PlayerResponse | null): void {
    const status = response?.playabilityStatus;
    if (status) this.api.application.events.raiseInternalEvent('livestatedata', status);
  }

  /**
   * Ends the wait with an error if the service refuses the video twice in a row, because the broadcast was cancelled.
   */
  private takeAnswer(text: string): void {
    try {
      const answer = parseSearchString(text);
      const wasRefused = this.isRefused;
      this.isRefused = answer.status === 'fail' && !wasRefused;
      if (answer.status !== 'fail') this.tellStatus(JSON.parse(String(answer.player_response)));
      else if (wasRefused) this.api.application.players.mainPlayer.recovery.onStatusFail(answer);
    } catch (error) {
      // Ignores a damaged response, because the next one may be complete.
      logWarning(error);
    }
  }

  protected override releaseResources(): void {
    this.removeSlate();
    super.releaseResources();
  }
}
