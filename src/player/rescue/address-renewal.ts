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
/** If an address expires within these seconds, this counts as the cause of a failure. */
const EXPIRY_MARGIN = 1800;

/** What is being done about expired addresses. */
enum Step {
  None,
  /** The addresses have expired during a pause. New ones are requested when somebody plays or seeks. */
  PutOff,
  /** The service was asked for new addresses, and hasn't answered yet. */
  Asked,
  /** The application was asked to load the whole video again. */
  ReloadWanted,
}

/** Gets new addresses from the service when those of the media have expired. The same playback then goes on. */
export class AddressRenewal {
  private step = Step.None;
  /** A copy of the video's data, which gets the new addresses from the service. */
  private answer: VideoData | null = null;
  /** How often the current video has got new addresses. */
  private count = 0;
  /** The bytes that had been received when the loader last got new addresses. */
  private receivedBytes = Number.NaN;

  constructor(private readonly player: PlayerContext) {}

  /** Called when a new video begins. */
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

  /** Whether to ask for new addresses. Not if that is being done already, or hasn't helped before. */
  isWorthTrying(): boolean {
    if (this.isUnderWay() || this.step === Step.ReloadWanted) return false;
    const { config, videoData } = this.player;
    const isWithinLimit = videoData.reloadCount + this.count < (videoData.playbackStarted ? MAX_RELOADS : 1);
    // If the last addresses have brought no data, the server refuses them for another reason.
    const hasHelped = config.schedule.totalBytes !== this.receivedBytes;
    return isWithinLimit && hasHelped;
  }

  /**
   * Whether the address of a single file has expired. The element loads such a file itself, and doesn't report why it
   * failed.
   */
  isFileExpired(): boolean {
    const url = this.player.videoData.currentFormatSource?.getSourceUrlHandle()?.url;
    // Playlists written by the player itself and media from elsewhere have no expiry time.
    const expiry = url && isTrustedStreamUrl(url) && new MediaUrl(url).get('expire');
    return Boolean(expiry) && Number(expiry) < Date.now() / 1000 + EXPIRY_MARGIN;
  }

  /** Gets new addresses now or, during a pause, when playback needs them. */
  startOrPutOff(): void {
    const { mediaElement, resources, states, videoData } = this.player;
    // If the element itself isn't paused, playback is about to go on, although the state is still "paused".
    const isPaused = states.state.hasStateFlag(StateFlag.Paused) && mediaElement?.isPaused() !== false;
    if (!isPaused || this.isPictureMissing()) {
      this.start();
      return;
    }
    this.step = Step.PutOff;
    // A new loader would begin at the live head, so the old one is kept.
    if (videoData.isLivePlayback) resources.loader?.pauseLoader(true);
    else resources.disposeLoader();
  }

  /**
   * Whether a paused video still lacks its picture, as after a seek, and so needs the addresses now. Not for live
   * streams: they are loaded again as a whole, which would also play them.
   */
  private isPictureMissing(): boolean {
    const { mediaElement, videoData } = this.player;
    return !videoData.isLivePlayback && !!mediaElement && mediaElement.getReadyState() < HAVE_CURRENT_DATA;
  }

  /** Called when somebody plays or seeks. */
  startIfPutOff(): void {
    // A listener of this may call it again, so the step is checked.
    if (this.isPutOff()) this.start();
  }

  start(): void {
    const { diagnostics, infoRequests, mediaElement, playerType, recovery, resources, states, videoData } = this.player;
    const { clientPlaybackNonce, formatSet, manifest, videoId, visitorData } = videoData;
    // A live stream goes on at its head. Loading the whole video again finds the head best.
    const isHeadWanted = formatSet?.isAdaptive() && manifest!.isLive && manifest!.sourceUrl;
    // Ads get no new addresses, as the video follows them.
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
      // While there is media to play, or nobody plays, the request may be repeated once more.
      else if (!states.state.isBuffering()) answer.videoInfoRequest.settings!.maxRetries++;
    });
    // While the loader waits, the servers can't refuse more requests, which would make it doubt the format.
    if (mediaElement) resources.loader?.pauseLoader(true);
    infoRequests.requestVideoInfo(answer);
  }

  /** Asks the application to load the whole video again. During a pause or an ad this waits, as it would end them. */
  private requestReload(): void {
    const { mediaElement, resources, states } = this.player;
    if (!mediaElement || states.state.isPausedByViewer()) {
      this.step = Step.PutOff;
      // Otherwise the loader's next requests would be refused, too, and start all this again.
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
      // Another video may have replaced this one.
      if (this.answer !== answer) return;
      this.cancel();
      if (isRenewed) this.goOn();
      else this.requestReload();
    };
    if (!videoData.formatSet?.isAdaptive()) this.renewSources(answer, finish);
    else if (!videoData.manifest!.sourceUrl) finish(renewStreamUrls(videoData, answer.adaptiveFormats));
    // This leads to another call of `takeAnswer`, then with a manifest.
    else if (answer.needsManifestFetch) infoRequests.requestManifest(answer);
    else finish(!!answer.manifest && renewManifest(videoData, answer.manifest));
  }

  /** The element loads its media itself, so it has to get the new address. */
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
    // Applying the constraint chooses one of the new sources.
    else quality.applyQualityConstraint('i');
    recovery.restorePlayback();
  }
}
