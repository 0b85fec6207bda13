/*
 * Tells the host page about a new ad in two ways: as ad state -1 with a full ad record, and as the
 * event `onAdMetadataAvailable`. The event carries either channel details or just the icon flag,
 * and in both cases the reasons for the ad.
 */
import type { PlayerContext, VideoDataChangeReason } from '../../../player/video/player-context';
import type { VideoData } from '../../../videodata/video-data';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import type { AdModule } from '../ad-module';
import { buildAdInfoRecord, buildAdReasons } from './ad-info-record';

/** Reports to the page around the player which ad plays. */
export class InstreamAdMetadata {
  /** The ad player's latest video data, by which a new ad is recognised. */
  private videoData: VideoData | undefined;
  /** Whether the service's page for phones shows an icon of its own that explains the ad. */
  private readonly showAdInfoIcon =
    this.module.adConfig.isTorvik && this.module.application.config.experiments.isEnabled('ad_info_icon_in_card');

  /**
   * `getAdSystem` is a function, so the number is read anew for each ad record.
   */
  constructor(
    private readonly module: AdModule,
    private readonly adsManager: AdsManager,
    private readonly getAdSystem: () => number,
  ) {}

  onVideoDataChange(reason: VideoDataChangeReason, _player: PlayerContext, videoData: VideoData): void {
    const isNew = reason === 'newdata' && videoData !== this.videoData;
    // Stored for every reason, not only "newdata". If an object first arrives with another reason,
    // a later "newdata" with the same object doesn't count as a new ad.
    this.videoData = videoData;
    if (!isNew) return;
    const { adsManager, module } = this;
    videoData.zenicastModule = module.contentVideoData.zenicastModule;
    this.tellAdInfoIcon();
    module.setAdState(-1, buildAdInfoRecord(adsManager, this.getAdSystem(), videoData));
  }

  tellAdInfoIcon(): void {
    if (this.showAdInfoIcon) this.tellMetadata({});
  }

  /**
   * Sends the channel's details only if the ad has them and its video is listed. Otherwise, or
   * without a current ad, the page gets at most the icon event.
   */
  tellChannel(): void {
    const { channelInfo, videoMetadata } = this.adsManager.peekCurrentAd() ?? {};
    if (channelInfo && videoMetadata?.isListed) {
      this.tellMetadata({
        videoTitle: videoMetadata.title,
        channelId: channelInfo.channelId,
        channelThumbnailUrl: channelInfo.channelIconThumbnailUrl,
        channelTitle: channelInfo.authorName,
        channelVideoCount: channelInfo.videoCount,
      });
    } else {
      this.tellAdInfoIcon();
    }
  }

  private tellMetadata(metadata: object): void {
    const { adsManager, module, showAdInfoIcon } = this;
    // Read afresh for each event, since the manager's current ad changes. Without an ad, both
    // reason fields are undefined.
    const reasons = buildAdReasons(adsManager.peekCurrentAd());
    module.raiseApiEvent('onAdMetadataAvailable', { ...metadata, showAdInfoIcon, ...reasons });
  }
}
