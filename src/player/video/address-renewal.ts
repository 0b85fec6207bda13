import { HlsFormatSource } from '../../media/format-sources';
import { renewManifest, renewStreamUrls } from '../../videodata/format-loading';
import { VideoData } from '../../videodata/video-data';
import { formatErrorDetails } from '../state/playback-error';
import type { PlayerContext } from './player-context';

/** Asks the service for new addresses when those of the media have expired. The playback stays what it is. */
export class AddressRenewal {
  /** How often the current video got new addresses. */
  count = 0;
  /** What the loader had received when it got the last ones. */
  private receivedBytes = Number.NaN;
  /** Takes what the service says. */
  private answer: VideoData | null = null;

  constructor(private readonly player: PlayerContext) {}

  isUnderWay(): boolean {
    return this.answer !== null;
  }

  /** Addresses that never brought anything are refused for another reason. */
  hasHelped(): boolean {
    return this.player.config.schedule.totalBytes !== this.receivedBytes;
  }

  reset(): void {
    this.cancel();
    this.count = 0;
    this.receivedBytes = Number.NaN;
  }

  cancel(): void {
    this.answer?.dispose();
    this.answer = null;
  }

  /** `reload` is called when only another load of the whole video helps. */
  start(reload: () => void): void {
    const { diagnostics, infoRequests, mediaElement, recovery, resources, videoData } = this.player;
    const { clientPlaybackNonce, formatSet, manifest, videoId } = videoData;
    // A live stream goes on at its head, which a load of the whole finds best.
    if (!videoId || !formatSet || (formatSet.isAdaptive() && manifest!.isLive && manifest!.sourceUrl)) {
      reload();
      return;
    }
    diagnostics.logQoeValue('reloading', 'reason.signature');
    this.cancel();
    const answer = new VideoData({ video_id: videoId, cpn: clientPlaybackNonce });
    this.answer = answer;
    answer.subscribe('dataloaded', () => this.takeAnswer(answer, reload));
    answer.subscribe('onStatusFail', (refusal) => recovery.onStatusFail(refusal));
    answer.subscribe('dataloaderror', ({ errorCode, fatal, details }) => {
      if (fatal) recovery.setPlayerError(errorCode, '', formatErrorDetails(details));
    });
    // More refusals would only make it doubt the format.
    if (mediaElement) resources.loader?.pauseLoader(true);
    infoRequests.requestVideoInfo(answer);
  }

  private takeAnswer(answer: VideoData, reload: () => void): void {
    const { infoRequests, videoData } = this.player;
    for (const track of videoData.captionTracks) {
      track.replaceUrl(answer.captionTracks.find(({ vssId }) => vssId === track.vssId)?.getUrl());
    }
    const finish = (isRenewed: boolean) => {
      // Another video may have taken the place of this one.
      if (this.answer !== answer) return;
      this.cancel();
      if (isRenewed) this.goOn();
      else reload();
    };
    if (!videoData.formatSet?.isAdaptive()) this.renewSources(answer, finish);
    else if (!videoData.manifest!.sourceUrl) finish(renewStreamUrls(videoData, answer.adaptiveFormats));
    // This comes back here, with the manifest.
    else if (answer.needsManifestFetch) infoRequests.requestManifest(answer);
    else finish(!!answer.manifest && renewManifest(videoData, answer.manifest));
  }

  /** The element fetches its media itself, and has to be given the new address. */
  private renewSources(answer: VideoData, finish: (isRenewed: boolean) => void): void {
    const { background, config, recovery, videoData } = this.player;
    const { fmtList, hlsFormats, hlsvp, progressiveFormatMap } = answer;
    Object.assign(videoData, { fmtList, hlsFormats, hlsvp, progressiveFormatMap });
    recovery.keepPosition();
    videoData.loadVideoFormats(config, background.isAirPlayActive()).then(
      () => {
        const trackId = videoData.hlsAudioTrack?.languageInfo.id;
        for (const source of videoData.formatSources ?? []) {
          if (trackId && source instanceof HlsFormatSource) source.selectAudioTrack(trackId);
        }
        finish(true);
      },
      () => finish(false),
    );
  }

  private goOn(): void {
    const { config, quality, recovery, resources, videoData } = this.player;
    this.count++;
    recovery.setReloading(false);
    if (videoData.formatSet?.isAdaptive()) {
      resources.signRequests(videoData.manifest!);
      this.receivedBytes = config.schedule.totalBytes;
    }
    // This chooses among the new sources.
    else quality.applyQualityConstraint('i');
    recovery.restorePlayback();
  }
}
