import { type FormatSource, HlsFormatSource } from '../../media/format-sources';
import type { AudioTrack } from '../../media/language-tracks';
import { getItag, isHlsFormat, type MediaFormat, type VideoInfo } from '../../media/media-format';
import {
  allowsFormat,
  createQualityConstraint,
  intersectQualityConstraints,
  isAutoQualityConstraint,
  type QualityConstraint,
  type QualityReason,
  unconstrainedQualityConstraint,
} from '../../media/quality-constraint';
import type { FormatChoice } from '../../streaming/quality/format-selector';
import { QualityConstraintPolicy } from '../../streaming/quality/quality-constraint-policy';
import type { PlayerContext } from './player-context';
import { ShownFormat } from './shown-format';

/** Keeps the playback within the allowed qualities, and reports which formats it plays. */
export class Quality {
  readonly policy: QualityConstraintPolicy;
  readonly shown: ShownFormat;

  constructor(private readonly player: PlayerContext) {
    this.shown = new ShownFormat(player);
    this.policy = new QualityConstraintPolicy(player.config, player.host.sizeSource);
  }

  // Constraint

  computeQualityConstraint(): QualityConstraint {
    return this.policy.computePlayerQualityConstraint(this.player);
  }

  /** Applies the current limits to the quality. `trigger` is the reason for the call. */
  applyQualityConstraint(trigger: QualityReason): void {
    const { player } = this;
    const { videoData, states, resources, playback } = player;
    if (player.isDisposed() || states.state.isError() || !videoData.hasVideoFormats()) return;
    // If the viewer has removed the limit, the player chooses the quality again, which is reported as reason "a".
    const isReleased = trigger === 'm' && isAutoQualityConstraint(videoData.userQualityConstraint);
    const reason = isReleased ? 'a' : trigger;
    const constraint = this.computeQualityConstraint();
    if (videoData.formatSet?.isAdaptive()) resources.loader?.applyQualityConstraint(constraint, reason);
    else this.chooseFormatSource(constraint, reason);
    if (states.state.isPlaying()) playback.playVideo();
  }

  private chooseFormatSource(constraint: QualityConstraint, reason: QualityReason): void {
    const { videoData, config, recovery } = this.player;
    if (!videoData.formatSources?.length) return;
    const source = findAllowedSource(videoData.formatSources, constraint);
    if (source !== videoData.currentFormatSource) recovery.keepPosition();
    videoData.currentFormatSource = source;
    const usesOwnReason = config.experiments.isEnabled('html5_reason_reporting_migration');
    this.setVideoFormat(usesOwnReason ? constraint.reason : reason, source.format);
  }

  onLoaderConstraint(qualityName: string): void {
    this.player.videoData.serverQualityConstraint = createQualityConstraint('auto', qualityName, false, 'u');
    this.applyQualityConstraint('u');
  }

  // Choices

  /** Returns one entry for each quality that the viewer can choose. The best one comes first. */
  getAvailableQualities(): VideoInfo[] {
    const filter = this.getOfferedConstraint();
    const qualities: VideoInfo[] = [];
    for (const format of this.player.videoData.formatSet?.videoInfos ?? []) {
      const { video } = format;
      const isKnown = qualities.some(({ quality }) => quality === video?.quality);
      if (video && !isKnown && allowsFormat(filter, format)) qualities.push(video);
    }
    return qualities;
  }

  /**
   * Returns the limit for the qualities that the viewer can choose. Only TVs have one: they offer what their screen can
   * show.
   */
  private getOfferedConstraint(): QualityConstraint {
    const { config, videoData } = this.player;
    if (config.experiments.isEnabled('html5_optimality_migration')) {
      return this.policy.applyTvSizeQualityCap(videoData, unconstrainedQualityConstraint);
    }
    return config.isTvClient() ? this.policy.getAutoQualityConstraint(videoData) : unconstrainedQualityConstraint;
  }

  /** Returns the best format that the player may choose by itself, or null if there is none. */
  getOptimalVideoInfo(): MediaFormat | null {
    const { formatSet } = this.player.videoData;
    if (!formatSet) return null;
    const constraint = this.computeOptimalConstraint();
    return formatSet.videoInfos.find((format) => allowsFormat(constraint, format)) ?? null;
  }

  private getOptimalItag(): string {
    const format = this.getOptimalVideoInfo();
    return format ? getItag(format) : '';
  }

  private computeOptimalConstraint(): QualityConstraint {
    const { policy, player } = this;
    const { config, videoData } = player;
    const inBackground = player.isPageBackground();
    if (config.experiments.isEnabled('html5_optimality_migration')) {
      return policy.computeOptimalQualityConstraint(videoData, inBackground);
    }
    return [
      policy.getUserQualityConstraint(videoData),
      policy.getBackgroundQualityConstraint(inBackground),
      policy.getLowEngagementQualityConstraint(),
    ].reduce(intersectQualityConstraints);
  }

  // Formats

  /**
   * Sets the format that is fetched from now on. Reports it to the statistics at once, and to the host page when it is
   * on the screen.
   */
  setVideoFormat(reason: QualityReason, video: MediaFormat, audio: MediaFormat | null = null): void {
    const { player, policy, shown } = this;
    const { videoData, statsReporter } = player;
    // Finds out which format is on the screen before the new one is set: the video may begin with buffered media of the
    // old format.
    shown.follow();
    videoData.videoFormat = video;
    if (audio) this.setAudioFormat(reason, audio);
    statsReporter?.qoe.recordVideoFormat(video, this.getOptimalItag(), reason);
    policy.stallCount = 0;
    if (!shown.isKnown()) player.publish('internalvideoformatchange', videoData, reason === 'm');
  }

  setAudioFormat(reason: QualityReason, audio: MediaFormat): void {
    const { player } = this;
    const { videoData, statsReporter } = player;
    const previous = videoData.audioFormat;
    if (audio === previous) return;
    videoData.audioFormat = audio;
    statsReporter?.qoe.recordAudioFormat(audio, reason);
    if (previous) player.publish('internalaudioformatchange', videoData, reason === 'm');
  }

  onLoaderVideoFormatChange({ reason, video, audio }: FormatChoice): void {
    this.setVideoFormat(reason, video.info, audio.info);
    this.player.live.followAudioIndex(audio.index);
  }

  onLoaderAudioFormatChange({ reason, audio }: FormatChoice): void {
    this.setAudioFormat(reason, audio.info);
  }

  // Audio tracks

  getAudioTrack(): AudioTrack {
    const { videoData } = this.player;
    if (!this.ignoresHlsTracks()) return videoData.getAudioTrack();
    const id = videoData.audioFormat?.id;
    return this.getAvailableAudioTracks().find((track) => track.id === id) ?? videoData.defaultAudioTrack;
  }

  getAvailableAudioTracks(): AudioTrack[] {
    const { videoData } = this.player;
    return this.ignoresHlsTracks() ? (videoData.formatSet?.audioTracks ?? []) : videoData.getAvailableAudioTracks();
  }

  setAudioTrack(track: AudioTrack): void {
    const { player } = this;
    if (player.isDisposed() || player.states.state.isError()) return;
    player.videoData.audioTrackId = track.languageInfo.id;
    if (player.videoData.formatSet?.isAdaptive()) player.resources.loader?.selectAudioTrack(track.id);
    else this.selectHlsTrack(track);
    player.statsReporter?.watchTime.followSettings();
  }

  /**
   * Selects an audio track of an HLS stream. The platform reads the track from the stream's address, so the element
   * needs a new source.
   */
  private selectHlsTrack(track: AudioTrack): void {
    const { diagnostics, playback, recovery, states, videoData } = this.player;
    const { audioFormat, formatSources } = videoData;
    const isHls = !audioFormat || isHlsFormat(audioFormat);
    if (!isHls || track === videoData.hlsAudioTrack || !formatSources?.length) return;
    if (!formatSources.every((source) => source instanceof HlsFormatSource)) return;
    recovery.keepPosition();
    for (const source of formatSources) source.selectAudioTrack(track.languageInfo.id);
    videoData.hlsAudioTrack = track;
    this.player.publish('internalaudioformatchange', videoData, true);
    diagnostics.logQoeValue('hlsaudio', track.id);
    if (states.state.isPlaying()) playback.playVideo();
  }

  private ignoresHlsTracks(): boolean {
    return this.player.config.experiments.isEnabled('html5_hls_select_audio_killswitch');
  }
}

/**
 * Returns the best source within the limit. If there is none, returns the lowest one. Sources are sorted, best first.
 */
function findAllowedSource(sources: readonly FormatSource[], { maxHeight, forced }: QualityConstraint): FormatSource {
  if (!maxHeight) return sources[0];
  const isAllowed = ({ format: { video } }: FormatSource) =>
    video !== null && video.qualityHeight <= maxHeight && !(forced && video.quality === 'auto');
  return sources.find(isAllowed) ?? sources[sources.length - 1];
}
