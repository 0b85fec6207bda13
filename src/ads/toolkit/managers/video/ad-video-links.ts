/*
 * Builds addresses on the service's site from what is known about the ad's video, opens them in
 * new windows, and sends pings about sharing and views. The methods that open pages rely on
 * `ad.videoMetadata`, and do nothing while the lookup hasn't filled it. The watch and channel
 * pages pause the ad's player first, but the share dialog doesn't. The one piece of state is the
 * flag that limits the view ping to one per instance.
 */
import { addUrlParams } from '../../../../base/net/query-strings';
import { defaultStatsHost, mainWebHost, serviceProtocol } from '../../../../base/page/service-settings';
import { adsSdkSettings } from '../../core/settings';
import { buildWatchUrl } from '../../model/ad-urls';
import { openUrlInNewWindow, sendLabeledPing, sendTrackingPing } from '../../tracking/tracking-urls';
import type { VideoAdPlayback } from './video-ad-playback';

const CHANNEL_PREFIX = 'UC';
const CHANNEL_ID_LENGTH = 24;

/** Opens the video page, the channel or the share dialog of an ad that is a video of the service. */
export class AdVideoLinks {
  private isStatsPingSent = false;

  constructor(private readonly playback: VideoAdPlayback) {}

  private getServiceUrl(): string {
    return this.playback.manager.renderingSettings.baseUrl || `${serviceProtocol}://${mainWebHost}/`;
  }

  openWatchPage(): void {
    const { ad, player } = this.playback;
    const { videoMetadata } = ad;
    if (!videoMetadata?.videoId) return;
    player.pause();
    openUrlInNewWindow(buildWatchUrl(videoMetadata.videoId, ad.isSkippable(), this.getServiceUrl()));
  }

  openChannelPage(): void {
    const { ad, player } = this.playback;
    const channelId = ad.channelInfo?.channelId;
    if (!ad.videoMetadata?.isListed || !channelId) return;
    // An id counts as whole only with both the prefix and 24 characters. Otherwise the prefix is
    // put in front: "teahouse" becomes "channel/UCteahouse".
    const isWhole = channelId.startsWith(CHANNEL_PREFIX) && channelId.length === CHANNEL_ID_LENGTH;
    player.pause();
    openUrlInNewWindow(
      `${this.getServiceUrl()}channel/${isWhole ? '' : CHANNEL_PREFIX}${encodeURIComponent(channelId)}`,
    );
  }

  openShareUrl(): void {
    const { videoMetadata } = this.playback.ad;
    if (!videoMetadata?.videoId) return;
    openUrlInNewWindow(`${addUrlParams(`${this.getServiceUrl()}watch`, { v: videoMetadata.videoId })}#action=share`);
    this.onShareClicked();
  }

  /** Returns the address to which uses of the share button are reported. */
  getSharePingUrl(): string {
    const { extensions, selectedCreative } = this.playback.ad;
    // The first address that isn't empty wins: the extension's conversion address, then the first
    // "start" tracking entry of the selected creative.
    return extensions.Adlume?.conversionUrl || selectedCreative?.getChainTrackingEntries('start')[0]?.url || '';
  }

  onShareClicked(): void {
    sendLabeledPing(this.getSharePingUrl(), 'sharebuttonclicked');
  }

  sendShareShownPing(): void {
    sendLabeledPing(this.getSharePingUrl(), 'sharebuttondisplayed');
  }

  /**
   * Reports a view of the ad, which is a video of the service. Not needed in the service's own player, which counts
   * views itself.
   */
  sendStatsPing(): void {
    const { ad, manager, player } = this.playback;
    const isCounted = adsSdkSettings.servicePlayerMode || manager.display.prefersServiceVideo();
    if (this.isStatsPingSent || isCounted || !ad.serviceVideoId || !ad.isSkippableInstreamAd()) return;
    // Set only after the checks have passed, so a call that comes too early for them doesn't use
    // up the single ping.
    this.isStatsPingSent = true;
    // One reading of the time fills `st`, `et` and `rt`, so they can't differ. 12.3456 is sent as
    // "12.35".
    const time = player.getCurrentTime().toFixed(2);
    const params = {
      ns: 'zv',
      el: 'adunit',
      docid: ad.serviceVideoId,
      eurl: location.href,
      len: player.getDuration().toFixed(2),
      tv: '1',
      ps: 'paxon-instream',
      st: time,
      et: time,
      rt: time,
    };
    sendTrackingPing(addUrlParams(`${serviceProtocol}://${defaultStatsHost}/s`, params));
  }
}
