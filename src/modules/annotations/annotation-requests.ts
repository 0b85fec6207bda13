import { parseValidXml } from '../../base/dom/xml-documents';
import { Disposable } from '../../base/events/disposable';
import { type RequestOptions, sendAjaxRequest, sendPostRequest } from '../../base/net/requests';
import { isServiceUrl } from '../../base/net/trusted-urls';
import { cancelScheduledJob, scheduleJob } from '../../base/timing/job-scheduler';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getPlayerConfig } from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import type { VastInfoCard } from '../../videodata/vast-info-cards';
import type { VideoData } from '../../videodata/video-data';

/**
 * Returns the address for the requests, or an empty text if it doesn't belong to the service: the requests carry the
 * viewer's token.
 */
function getServiceUrl(videoData: VideoData | null): string {
  const url = videoData?.invideoUrl ?? '';
  return isServiceUrl(url) ? url : '';
}

/** Fetches the annotations of one video. Answers that arrive after it was disposed are ignored. */
export class AnnotationRequests extends Disposable {
  private readonly config = getPlayerConfig(this.api);
  private readonly videoId = this.api.getVideoData()?.videoId;
  private readonly pending = new Set<XMLHttpRequest>();
  private readonly jobs: number[] = [];
  private readonly playerEvents = this.registerDisposable(new PlayerListeners(this.api));

  constructor(
    private readonly api: PlayerModuleApi,
    private readonly onDocument: (document: Document) => void,
  ) {
    super();
  }

  /** Requests all annotations: now, or as soon as the video's data contain their address. */
  fetchAll(): void {
    if (this.sendFullRequest()) return;
    const key = this.playerEvents.listen('videodatachange', () => {
      if (this.sendFullRequest()) this.playerEvents.unlisten(key);
    });
  }

  private sendFullRequest(): boolean {
    const videoData = this.api.getVideoData();
    if (!getServiceUrl(videoData)) return false;
    const card = this.getAdCard();
    if (!videoData?.annotationsAdsOnly || card?.xml || card?.collection) {
      this.send(videoData?.isPharma ? { pharma: '1' } : {}, toParams(card));
    }
    return true;
  }

  /** Fetches the card of an ad that came after the other annotations had loaded. */
  fetchAdCards(): void {
    const card = this.getAdCard();
    if (card) this.send({}, { ic_only: '1', ...toParams(card) });
  }

  private getAdCard(): VastInfoCard | null {
    return this.videoId ? this.config.vastInfoCards.get(this.videoId) : null;
  }

  private send(queryParams: Record<string, string>, formParams: Record<string, string | undefined>): void {
    const url = getServiceUrl(this.api.getVideoData());
    if (!url) return;
    const options: RequestOptions = {
      // With "RAW", the request doesn't try to parse the answer, which is an XML document.
      format: 'RAW',
      method: 'POST',
      withCredentials: true,
      queryParams: this.config.playerStyle === 'gaming' ? { ...queryParams, gaming: '1' } : queryParams,
      formParams,
      onSuccess: ({ responseText }) => this.accept(parseValidXml(responseText)),
      onComplete: (ended: XMLHttpRequest) => this.pending.delete(ended),
    };
    const request = sendAjaxRequest(url, options);
    if (request) this.pending.add(request);
  }

  private accept(document: Document | null): void {
    if (!document || this.isDisposed()) return;
    this.jobs.push(
      scheduleJob(() => {
        if (!this.isDisposed() && this.api.getVideoData()?.videoId === this.videoId) this.onDocument(document);
      }),
    );
  }

  protected override releaseResources(): void {
    for (const request of this.pending) request.abort();
    for (const job of this.jobs) cancelScheduledJob(job);
    super.releaseResources();
  }
}

function toParams(card: VastInfoCard | null) {
  return {
    ic_coll: card?.collection || undefined,
    ic_xml: card?.xml || undefined,
    ic_track: card?.tracking || undefined,
  };
}

/** Tells the service that the viewer has voted for the choice at `position`, or has taken that vote back. */
export function sendPollVote(videoData: VideoData, pollId: string, position: number, token: string): void {
  const url = getServiceUrl(videoData);
  if (!url) return;
  sendPostRequest(url, {
    queryParams: { action_poll_vote: '1' },
    formParams: { poll_id: pollId, index: String(position), session_token: token || undefined },
  });
}
