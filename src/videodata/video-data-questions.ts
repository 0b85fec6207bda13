import { isEdge, isStellinRuntime } from '../base/page/user-agent';
import { getPresetQuality } from '../base/storage/player-settings';
import type { StreamManifest } from '../media/manifest/stream-manifest';
import { isMp4Format, isVp9Format } from '../media/media-format';
import { isMediaSourceAvailable, isMediaSourceManaged, isMimeTypeSupported } from '../media/mime-support';
import type { MediaTime } from '../media/time-lines';
import { VideoRecord } from './video-record';

/** The service tries out streamed responses (media is used while it is still arriving) on live videos with this id. */
const STREAMING_TRIAL_CONTENT_ID = 21530001;

interface Experiments {
  isEnabled(name: string): boolean;
}

/** Methods that answer questions about a video without changing it. */
export class VideoDataQuestions extends VideoRecord {
  isSeekable(): boolean {
    return !this.isLivePlayback || this.isLiveDvr;
  }

  isLiveWithoutDvr(): boolean {
    return this.isLivePlayback && !this.isLiveDvr;
  }

  isLiveWithDvr(): boolean {
    return this.isLivePlayback && this.isLiveDvr;
  }

  isManifestless(): boolean {
    return this.manifest?.isManifestless ?? false;
  }

  hasVideoFormats(): boolean {
    return Boolean(this.formatSet?.videoInfos.length);
  }

  hasLiveVp9Stream(manifest: StreamManifest): boolean {
    return (
      manifest.isManifestless &&
      isMimeTypeSupported('video/webm; codecs="vp9"') &&
      manifest.getStreamList().some((stream) => isVp9Format(stream.info))
    );
  }

  isMediaSourceDisabled(): boolean {
    return this.dashDisabled || !isMediaSourceAvailable() || (isMediaSourceManaged() && this.hasHlsPlaylist());
  }

  /**
   * Whether there is an HLS playlist, which the browser can play with AirPlay. A live playlist doesn't count if a
   * quality is preset, because the browser would choose another quality.
   */
  private hasHlsPlaylist(): boolean {
    return Boolean(this.hlsFormats || (this.hlsvp && !getPresetQuality()));
  }

  hasVideoIdOrMedia(): boolean {
    return !this.isDisposed() && Boolean(this.videoId || this.externalMedia);
  }

  /** Whether the arguments have described any formats, or told where to find them. */
  hasFormatSource(): boolean {
    return Boolean(
      this.dashManifestUrl ||
        this.adaptiveFormats ||
        this.progressiveFormatMap ||
        this.externalMedia ||
        this.zenicastFormatMap ||
        this.zenicastAdaptiveFormats ||
        this.hlsvp,
    );
  }

  hasPlayableContent(): boolean {
    return this.hasVideoIdOrMedia() && !this.isLoading && (this.hasFormatSource() || this.isPlayedByModule());
  }

  private isPlayedByModule(): boolean {
    const modules = this.requiredModules;
    return modules.includes('vesko') || (!this.zpcPreview && modules.includes('zpc'));
  }

  isReadyToPlay(): boolean {
    return this.hasPlayableContent() && !this.needsManifestFetch;
  }

  isAd(): boolean {
    return Boolean(this.adFormat);
  }

  hasPlayerArg(name: string): boolean {
    return Boolean(this.playerArgs[name]);
  }

  hasEquirectangularStream(): boolean {
    return this.manifest?.hasEquirectangularStream() ?? false;
  }

  hasEquirectangular3dStream(): boolean {
    return this.manifest?.hasEquirectangular3dStream() ?? false;
  }

  hasMeshStream(): boolean {
    return this.manifest?.hasMeshStream() ?? false;
  }

  hasLeftRightStereoStream(): boolean {
    return this.manifest?.hasLeftRightStereoStream() ?? false;
  }

  hasProjectedStream(): boolean {
    return (
      this.hasEquirectangularStream() ||
      this.hasEquirectangular3dStream() ||
      this.hasMeshStream() ||
      this.hasLeftRightStereoStream()
    );
  }

  /** Whether the player may use media while its response is still arriving. */
  canUseStreamingResponses(experiments: Experiments): boolean {
    const format = this.formatSet?.videoInfos[0];
    if (!format || !isMp4Format(format) || !this.isManifestless()) return false;
    if (isStellinRuntime() && !experiments.isEnabled('html5_streaming_xhr_try_stellin')) return false;
    if (isEdge() && !experiments.isEnabled('html5_streaming_xhr_try_edge')) return false;
    return (
      experiments.isEnabled('html5_streaming_response_mediastream_rewrite_v2') ||
      (experiments.isEnabled('html5_ultra_low_latency_streaming_responses') && this.latencyClass === 'ULTRALOW') ||
      this.liveExperimentalContentId === STREAMING_TRIAL_CONTENT_ID
    );
  }

  canParseIncrementally(experiments: Experiments): boolean {
    return (
      this.canUseStreamingResponses(experiments) &&
      (!experiments.isEnabled('html5_live_benchmark_incremental_parsing') ||
        this.latencyClass === 'ULTRALOW' ||
        this.liveExperimentalContentId === STREAMING_TRIAL_CONTENT_ID)
    );
  }

  /** Returns the video's length in seconds. For a live stream, this is the end of its newest segment. */
  getDuration(): MediaTime {
    const known = this.isLivePlayback ? this.manifest?.getEndTime() : this.manifest?.duration;
    return known || (this.isManifestless() ? 0 : this.lengthSeconds);
  }

  getSeekableStart(): MediaTime {
    return this.manifest?.getStartTime() || 0;
  }
}

/**
 * Returns how many seconds a live stream has lasted, less 30 to stay behind its newest media. Used for streams that the
 * browser plays by itself. `startDate` is in milliseconds.
 */
export function getNativeLiveHeadSeconds(startDate: number): number {
  return Math.max(0, (Date.now() - startDate) / 1000 - 30) || 0;
}
