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
/** Milliseconds (an hour). If new addresses have lasted this long, they count as good, and the renewals count anew. */
const GOOD_TIME = 3_600_000;
/** Seconds. If a failed address expires within this time, its expiry counts as the cause of the failure. */
const EXPIRY_MARGIN = 1800;

/** What the player is doing about expired addresses. */
enum Step {
  None,
  /** The addresses have expired during a pause. New ones are requested when somebody plays or seeks. */
  PutOff,
  /** The service has been asked for new addresses, and hasn't answered yet. */
  Asked,
  /** The application has been asked to load the whole video again. */
  ReloadWanted,
}

/** Gets new addresses from the service when those of the media have expired. The playback then continues. */
export class AddressRenewal {
  private step = Step.None;
  /** A copy of the video's data, for which the service is asked for new addresses. */
  private answer: VideoData | null = null;
  /** How often the current video has got new addresses. */
  private count = 0;
  private lastRenewal = 0;
  /** The bytes that the page had received in all when the loader last got new addresses. */
  private receivedBytes = Number.NaN;

  constructor(private readonly player: PlayerContext) {}

  /** Forgets the renewals for the last video. Called when a new video begins. */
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

  /**
   * Whether to ask for new addresses. Returns false if this is being done already, has been done too often, or didn't
   * help the last time.
   */
  isWorthTrying(): boolean {
    if (this.isUnderWay() || this.step === Step.ReloadWanted) return false;
    const { config, networkWait, videoData } = this.player;
    if (Date.now() - this.lastRenewal > GOOD_TIME) this.count = 0;
    const isWithinLimit = networkWait.countReloads() + this.count < (videoData.playbackStarted ? MAX_RELOADS : 1);
    // If the last new addresses have brought no data, the server must have another reason to refuse them.
    const hasHelped = config.schedule.totalBytes !== this.receivedBytes;
    return isWithinLimit && hasHelped;
  }

  /**
   * Whether the address of a video that is a single file has expired. The element loads such a file itself and doesn't
   * report why it failed, so this reads the expiry time in the address.
   */
  isFileExpired(): boolean {
    const url = this.player.videoData.currentFormatSource?.getSourceUrlHandle()?.url;
    // Playlists written by the player itself and media from elsewhere have no expiry time, so this returns false for
    // them.
    const expiry = url && isTrustedStreamUrl(url) && new MediaUrl(url).get('expire');
    return Boolean(expiry) && Number(expiry) < Date.now() / 1000 + EXPIRY_MARGIN;
  }

  /** Gets new addresses now or, during a pause, when playback needs them. */
  startOrPutOff(): void {
    const { mediaElement, resources, states, videoData } = this.player;
    // If the state is "paused" but the element isn't, playback is about to go on, so the addresses are needed now.
    const isPaused = states.state.hasStateFlag(StateFlag.Paused) && mediaElement?.isPaused() !== false;
    if (!isPaused || this.isPictureMissing()) {
      this.start();
      return;
    }
    this.step = Step.PutOff;
    // Keeps the loader of a live stream, because a new one would begin at the newest media instead of the current
    // position.
    if (videoData.isLivePlayback) resources.loader?.pauseLoader(true);
    else resources.disposeLoader();
  }

  /**
   * Whether a paused video has no picture yet, for example after a seek, and so needs the addresses now. Returns false
   * for live streams: they would be loaded again as a whole, which would also play them.
   */
  private isPictureMissing(): boolean {
    const { mediaElement, videoData } = this.player;
    return !videoData.isLivePlayback && !!mediaElement && mediaElement.getReadyState() < HAVE_CURRENT_DATA;
  }

  /** Gets new addresses if this was put off during a pause. Called when somebody plays or seeks. */
  startIfPutOff(): void {
    // Starts only once, although `start` may raise events whose listeners call this method again.
    if (this.isPutOff()) this.start();
  }

  start(): void {
    const { diagnostics, infoRequests, mediaElement, playerType, recovery, resources, states, videoData } = this.player;
    const { clientPlaybackNonce, formatSet, manifest, videoId, visitorData } = videoData;
    // A live stream with a manifest file is loaded again as a whole, because this finds the live head (the newest
    // media) best.
    const isHeadWanted = formatSet?.isAdaptive() && manifest!.isLive && manifest!.sourceUrl;
    // An ad gets no new addresses, because the video follows a failed ad, too.
    if (playerType === PlayerTypes.Ad || !videoId || !formatSet || isHeadWanted) {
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
      // Nobody is waiting for media at the moment, so the request may be repeated once more.
      else if (!states.state.isBuffering()) answer.videoInfoRequest.settings!.maxRetries++;
    });
    // Pauses the loader: the servers would refuse its next requests, and it would wrongly take the format for broken.
    if (mediaElement) resources.loader?.pauseLoader(true);
    infoRequests.requestVideoInfo(answer);
  }

  /**
   * Asks the application to load the whole video again. Puts this off during a pause or an ad, because it would end
   * them.
   */
  private requestReload(): void {
    const { mediaElement, resources, states } = this.player;
    if (!mediaElement || states.state.isPausedByViewer()) {
      this.step = Step.PutOff;
      // Disposes the loader, because its next requests would be refused as well, and each refusal would lead back here.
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
      // Ignores the answer if another video has replaced this one.
      if (this.answer !== answer) return;
      this.cancel();
      if (isRenewed) this.goOn();
      else this.requestReload();
    };
    if (!videoData.formatSet?.isAdaptive()) this.renewSources(answer, finish);
    else if (!videoData.manifest!.sourceUrl) finish(renewStreamUrls(videoData, answer.adaptiveFormats));
    // Requests the manifest. `takeAnswer` is called again when it has arrived.
    else if (answer.needsManifestFetch) infoRequests.requestManifest(answer);
    else finish(!!answer.manifest && renewManifest(videoData, answer.manifest));
  }

  /** Takes over the new addresses for media that the element loads itself, and creates the formats again. */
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
    this.lastRenewal = Date.now();
    if (videoData.formatSet?.isAdaptive()) {
      resources.signRequests(videoData.manifest!);
      this.receivedBytes = config.schedule.totalBytes;
    }
    // Applies the quality again, which chooses one of the new sources.
    else quality.applyQualityConstraint('i');
    recovery.restorePlayback();
  }
}
