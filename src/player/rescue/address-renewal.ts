import { isTrustedStreamUrl } from '../../base/net/trusted-urls';
import { PlayerTypes } from '../../base/values/player-numbers';
import { HAVE_CURRENT_DATA } from '../../media/element/media-element';
import { HlsFormatSource } from '../../media/format-sources';
import { MediaUrl } from '../../media/media-url';
import { renewManifest, renewStreamUrls } from '../../videodata/format-loading';
import { VideoData } from '../../videodata/video-data';
import { StateFlag } from '../state/player-state';
import type { PlayerContext } from '../video/player-context';

const MAX_RELOADS = 10;
/** An address that expires within these seconds counts as the cause of a failure. */
const EXPIRY_MARGIN = 1800;

/** What is done about addresses that have expired. */
enum Step {
  None,
  /** They expired in a pause. New ones are asked for when somebody plays, or looks for another place. */
  PutOff,
  /** The service is asked for new ones. */
  Asked,
  /** The application was told that the whole video has to be loaded anew. */
  ReloadWanted,
}

/** Gets new addresses from the service when those of the media have expired. The playback stays what it is. */
export class AddressRenewal {
  private step = Step.None;
  /** Takes what the service says. */
  private answer: VideoData | null = null;
  /** How often the current video got new addresses. */
  private count = 0;
  /** What the loader had received when it got the last ones. */
  private receivedBytes = Number.NaN;

  constructor(private readonly player: PlayerContext) {}

  /** A new video begins. */
  reset(): void {
    this.cancel();
    this.count = 0;
    this.receivedBytes = Number.NaN;
  }

  cancel(): void {
    this.step = Step.None;
    this.answer?.dispose();
    this.answer = null;
  }

  isUnderWay(): boolean {
    return this.step === Step.Asked;
  }

  isPutOff(): boolean {
    return this.step === Step.PutOff;
  }

  /** False when it is being done already, or didn't help. */
  isWorthTrying(): boolean {
    if (this.isUnderWay() || this.step === Step.ReloadWanted) return false;
    const { config, videoData } = this.player;
    const isWithinLimit = videoData.reloadCount + this.count < (videoData.playbackStarted ? MAX_RELOADS : 1);
    // Addresses that never brought anything are refused for another reason.
    const hasHelped = config.schedule.totalBytes !== this.receivedBytes;
    return isWithinLimit && hasHelped;
  }

  /** Of a single file, which the element fetches: it doesn't tell why that failed. */
  isFileExpired(): boolean {
    const url = this.player.videoData.currentFormatSource?.getSourceUrlHandle()?.url;
    // Playlists that the player wrote itself and media from elsewhere tell no expiry.
    const expiry = url && isTrustedStreamUrl(url) && new MediaUrl(url).get('expire');
    return Boolean(expiry) && Number(expiry) < Date.now() / 1000 + EXPIRY_MARGIN;
  }

  /** In a pause nobody needs them yet. */
  startOrPutOff(): void {
    const { mediaElement, resources, states, videoData } = this.player;
    // An element that was told to play on is ahead of the state.
    const isPaused = states.state.hasStateFlag(StateFlag.Paused) && mediaElement?.isPaused() !== false;
    if (!isPaused || this.isPictureMissing()) {
      this.start();
      return;
    }
    this.step = Step.PutOff;
    // Another loader would begin at the live head.
    if (videoData.isLivePlayback) resources.loader?.pauseLoader(true);
    else resources.disposeLoader();
  }

  /** Nobody has to play for the picture of a seek. Live streams are loaded anew as a whole, which plays them. */
  private isPictureMissing(): boolean {
    const { mediaElement, videoData } = this.player;
    return !videoData.isLivePlayback && !!mediaElement && mediaElement.getReadyState() < HAVE_CURRENT_DATA;
  }

  /** Somebody plays on, or looks for another place. */
  startIfPutOff(): void {
    // Whoever hears of the one may have done the other.
    if (this.isPutOff()) this.start();
  }

  start(): void {
    const { diagnostics, infoRequests, mediaElement, playerType, recovery, resources, states, videoData } = this.player;
    const { clientPlaybackNonce, formatSet, manifest, videoId, visitorData } = videoData;
    // A live stream goes on at its head, which a load of the whole finds best.
    const isHeadWanted = formatSet?.isAdaptive() && manifest!.isLive && manifest!.sourceUrl;
    // An ad that fails gives way to the video.
    if (playerType !== PlayerTypes.Main || !videoId || !formatSet || isHeadWanted) {
      this.requestReload();
      return;
    }
    diagnostics.logQoeValue('reloading', 'reason.signature');
    const answer = new VideoData({ video_id: videoId, cpn: clientPlaybackNonce, visitor_data: visitorData });
    this.step = Step.Asked;
    this.answer = answer;
    answer.subscribe('dataloaded', () => this.takeAnswer(answer));
    answer.subscribe('onStatusFail', (refusal) => recovery.onStatusFail(refusal));
    answer.subscribe('dataloaderror', (error) => {
      if (error.fatal) recovery.onFatalError(error);
      // As long as there is media to play, or nobody plays, the answer isn't missed.
      else if (!states.state.isBuffering()) answer.videoInfoRequest.settings!.maxRetries++;
    });
    // More refusals would only make it doubt the format.
    if (mediaElement) resources.loader?.pauseLoader(true);
    infoRequests.requestVideoInfo(answer);
  }

  /** Has the application load the whole video anew, where nothing else helps. That would end a pause, or an ad. */
  private requestReload(): void {
    const { mediaElement, resources, states } = this.player;
    if (!mediaElement || states.state.isPausedByViewer()) {
      this.step = Step.PutOff;
      // Its refusals would have it all begin again.
      if (!mediaElement) resources.disposeLoader();
      return;
    }
    this.step = Step.ReloadWanted;
    this.player.publish('signatureexpired');
  }

  private takeAnswer(answer: VideoData): void {
    const { infoRequests, videoData } = this.player;
    for (const track of videoData.captionTracks) {
      track.replaceUrl(answer.captionTracks.find(({ vssId }) => vssId === track.vssId)?.getUrl());
    }
    const finish = (isRenewed: boolean) => {
      // Another video may have taken the place of this one.
      if (this.answer !== answer) return;
      this.cancel();
      if (isRenewed) this.goOn();
      else this.requestReload();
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
    if (videoData.formatSet?.isAdaptive()) {
      resources.signRequests(videoData.manifest!);
      this.receivedBytes = config.schedule.totalBytes;
    }
    // This chooses among the new sources.
    else quality.applyQualityConstraint('i');
    recovery.restorePlayback();
  }
}
