import { sendPing, sendPings } from '../../base/net/pings';
import { addUrlParams } from '../../base/net/query-strings';
import { isAudienceMeasurementUrl, isBrandSurveyUrl, isViewabilityVendorUrl } from '../../base/net/trusted-urls';
import type { VideoData } from '../../videodata/video-data';
import { AFTER_MEDIA_END, CueRange } from '../cues/cue-range';
import type { ApplicationContext } from './application-context';

type UrlReader = (videoData: VideoData) => (string | undefined)[];

interface Milestone {
  readonly id: string;
  /**
   * Where the milestone begins, as a fraction of the video's length. Live videos have no milestones with this field. If
   * it is missing, the milestone is reached in the first moments of any video.
   */
  readonly from?: number;
  /** Where the milestone ends, as a fraction of the video's length. By default it lasts until the video's end. */
  readonly to?: number;
  readonly getUrls?: UrlReader;
}

const milestones: readonly Milestone[] = [
  { id: 'part2viewed', getUrls: (data) => [data.pzvViewBeaconUrl, data.mastheadQuartile0Url] },
  { id: 'engagedview', getUrls: (data) => [data.pzvBillableUrl] },
  {
    id: 'videoplaytime25',
    from: 0.25,
    to: 1,
    getUrls: (data) => [data.mastheadQuartile25Url, data.pzvQuartile25BeaconUrl],
  },
  {
    id: 'videoplaytime50',
    from: 0.5,
    to: 1,
    getUrls: (data) => [data.mastheadQuartile50Url, data.pzvQuartile50BeaconUrl],
  },
  {
    id: 'videoplaytime75',
    from: 0.75,
    to: 1,
    getUrls: (data) => [data.mastheadQuartile75Url, data.pzvQuartile75BeaconUrl],
  },
  {
    id: 'videoplaytime100',
    from: 1,
    getUrls: (data) => [data.mastheadQuartile100Url, data.pzvQuartile100BeaconUrl],
  },
  { id: 'conversionview', from: 1 },
];

/**
 * Pings the addresses of advertisers when the viewer gets to certain points of the video. Each point counts only once.
 */
export class ViewMilestones {
  private readonly ranges = new Map<string, CueRange>();

  constructor(private readonly application: ApplicationContext) {}

  addViewMilestones(): void {
    const { delaySeconds, isLivePlayback, lengthSeconds } = this.application.players.getVideoData();
    const length = 1000 * lengthSeconds;
    for (const { id, from, to } of milestones) {
      if (from !== undefined) {
        if (!isLivePlayback) this.addViewMilestone(id, from * length, to ? to * length : AFTER_MEDIA_END);
      } else {
        const start = id === 'engagedview' ? Math.max(1, 1000 * delaySeconds) : 1;
        this.addViewMilestone(id, start, AFTER_MEDIA_END);
      }
    }
  }

  private addViewMilestone(id: string, start: number, end: number): void {
    if (this.ranges.has(id)) return;
    const range = new CueRange(start, end, { id, priority: 1, namespace: 'appad' });
    // Stores the range before it is added, because playback may enter it at once.
    this.ranges.set(id, range);
    this.application.players.mainPlayer.cueRanges.addCueRanges([range]);
  }

  /** Removes all milestones. Called when the main player gets another video. */
  clear(): void {
    this.application.players.mainPlayer.cueRanges.removeCueRanges(...this.ranges.values());
    this.ranges.clear();
  }

  handleViewMilestone(range: CueRange): void {
    const { players } = this.application;
    const { cueRanges, statsReporter, videoData } = players.mainPlayer;
    const { id } = range;
    sendPings(milestones.find((milestone) => milestone.id === id)?.getUrls?.(videoData) ?? []);
    if (id === 'conversionview') statsReporter?.sendRemarketingPings();
    if (videoData.pzvConvUrl) sendPing(addUrlParams(videoData.pzvConvUrl, this.getConversionParams(id)));
    this.sendAdPings(id);
    cueRanges.removeCueRanges(range);
  }

  private getConversionParams(label: string): Record<string, string> {
    const { config, players } = this.application;
    if (!config.experiments.isEnabled('send_pzv_ad_mt_and_abandon_pings')) return { label };
    return { label, ad_mt: String(Math.max(0, Math.round(1000 * players.getCurrentTime()))) };
  }

  private sendAdPings(id: string): void {
    const { adPings } = this.application.players.getVideoData();
    if (!adPings?.[id]) return;
    // `adPings` may hold a single address or a list of them, under either of the two names.
    const urls = ([] as string[]).concat(adPings[id], adPings[`${id}ondrel`] || []);
    for (const url of urls) sendPing(url, undefined, isMeasuredOutside(url));
  }
}

/** Whether the address belongs to a company that only counts requests from a separate document. */
function isMeasuredOutside(url: string): boolean {
  return isViewabilityVendorUrl(url) || isBrandSurveyUrl(url) || isAudienceMeasurementUrl(url);
}
