import { getMsSinceLastActivity } from '../../base/dom/user-activity';
import { nowMs } from '../../base/page/page-clock';
import {
  isDravonDevice,
  isHandheldIos,
  isMacintosh,
  isWindowsPhone,
  userAgentContains,
} from '../../base/page/user-agent';
import { getPreferredQuality } from '../../base/storage/player-settings';
import type { FormatSet } from '../../media/format-set';
import { getItag, isSphericalVideo, isVp9Format, type MediaFormat } from '../../media/media-format';
import {
  createQualityConstraint,
  intersectQualityConstraints,
  isAutoQualityConstraint,
  type QualityConstraint,
  type QualityReason,
  unconstrainedQualityConstraint,
} from '../../media/quality-constraint';
import { qualityFromSize } from '../../media/quality-names';
import type { StreamingPlayerConfig, StreamingVideoData } from '../streaming-host';
import { hasHighFrameRate } from './select-formats';

const STALL_MEMORY_MS = 60_000;
const STALLS_BEFORE_CAP = 4;
const WEAK_DEVICE_HEIGHT = 480;
const MOBILE_WEB_HEIGHT = 360;
/** However small the player is, its size never limits the quality to less than this height. */
const MIN_SIZE_CAP = 360;

interface Size {
  width: number;
  height: number;
}

/**
 * Sizes of the player in the layouts of the watch page. They replace the exact size, with which the quality would
 * change at every small resize.
 */
export const defaultPlayerSizes: readonly [query: string, size: Size][] = [
  ['(max-width: 656px)', { width: 426, height: 240 }],
  ['(max-width: 856px)', { width: 640, height: 360 }],
  ['(max-width: 999px)', { width: 854, height: 480 }],
  ['(min-width: 1720px) and (min-height: 980px)', { width: 1280, height: 720 }],
  ['(min-width: 1294px) and (min-height: 630px)', { width: 854, height: 480 }],
  ['(min-width: 1000px)', { width: 640, height: 360 }],
];

/** The members of the player's root element on which the quality depends. */
export interface PlayerSizeSource {
  getPlayerSize(): Size;
  isFullscreen(): boolean;
  isWidescreen(): boolean;
}

interface ConstrainedPlayer {
  readonly videoData: StreamingVideoData;
  isPageBackground(): boolean;
}

/** Decides which qualities a playback may use, from all settings and limits that apply. */
export class QualityConstraintPolicy {
  /** How often playback has stalled lately. The player resets this to 0 whenever the video format changes. */
  stallCount = 0;
  private lastStallTime = 0;

  constructor(
    private readonly config: StreamingPlayerConfig,
    private readonly sizeSource: PlayerSizeSource,
  ) {}

  /**
   * The constraint that the player applies. The order matters: a forced constraint replaces earlier ones, and ignores
   * later ones that aren't forced. But a forced constraint without limits lifts all earlier ones, and later ones apply
   * again.
   */
  computePlayerQualityConstraint(player: ConstrainedPlayer): QualityConstraint {
    const { videoData } = player;
    // Describes the player instead of passing it: the console would keep it in memory.
    console.log('The resolution may be being calculated', { playback: videoData.clientPlaybackNonce });
    const constraint = intersectAll(
      this.getRequestedQualityConstraint(videoData),
      this.getUserQualityConstraint(videoData),
      this.getBackgroundQualityConstraint(player.isPageBackground()),
      videoData.serverQualityConstraint,
      this.getLowEngagementQualityConstraint(),
    );
    console.log('The resolution may be being calculated', JSON.stringify(constraint));
    return constraint;
  }

  /** The constraint that the player applies under an experiment, by newer rules. */
  computeOptimalQualityConstraint(videoData: StreamingVideoData, inBackground: boolean): QualityConstraint {
    let constraint = createQualityConstraint('auto', getPreferredQuality(), false, 's');
    if (isAutoQualityConstraint(constraint) || this.breaksStickyQuality(videoData)) {
      constraint = intersectAll(
        this.getSizeQualityCap(videoData),
        capTo(this.getDecodingCap(videoData), 'o'),
        capTo(this.getDefaultCaps(videoData), 'd'),
        this.getBackgroundQualityConstraint(inBackground),
        this.getLowEngagementQualityConstraint(),
        this.config.qualityConstraint,
        videoData.serverQualityConstraint,
      );
    }
    return intersectAll(videoData.userQualityConstraint, constraint, videoData.acceleratedQualityCap);
  }

  getUserQualityConstraint(videoData: StreamingVideoData): QualityConstraint {
    const quality = getPreferredQuality();
    if (quality === 'auto' || this.breaksStickyQuality(videoData)) return this.getAutoQualityConstraint(videoData);
    return createQualityConstraint('auto', quality, false, 's');
  }

  private breaksStickyQuality({ clientPlaybackNonce }: StreamingVideoData): boolean {
    return clientPlaybackNonce.startsWith('i') && this.config.experiments.isEnabled('html5_break_sticky');
  }

  getAutoQualityConstraint(videoData: StreamingVideoData): QualityConstraint {
    if (this.isExactTvClient()) return unconstrainedQualityConstraint;
    const { formatSet } = videoData;
    const sizeFit = this.getSizeFit(formatSet);
    let height = sizeFit.maxHeight;
    if (this.isWeakForVp9(formatSet)) height = Math.min(height, WEAK_DEVICE_HEIGHT);
    if (this.isPlainMobileWeb()) height = Math.min(height, MOBILE_WEB_HEIGHT);
    height = Math.max(height, MIN_SIZE_CAP);
    height = Math.min(height, this.getDefaultQualityCap(videoData) || height);
    if (this.config.experiments.isEnabled('html5_use_media_capabilities')) {
      height = Math.min(height, this.getSmoothPlaybackHeight(formatSet));
    }
    height = Math.min(height, this.getHighFrameRateCap(formatSet) || height);
    return height === sizeFit.maxHeight ? sizeFit : { ...sizeFit, maxHeight: height, reason: 'r' };
  }

  getRequestedQualityConstraint(videoData: StreamingVideoData): QualityConstraint {
    // Logged because the developers of the app read these decisions in the page's console.
    console.log('Tna called');
    const { userQualityConstraint, acceleratedQualityCap } = videoData;
    const constraint = intersectQualityConstraints(userQualityConstraint, acceleratedQualityCap);
    // If the viewer prefers a quality, stalls don't lower it.
    if (getPreferredQuality() !== 'auto') return constraint;
    return intersectQualityConstraints(constraint, this.config.qualityConstraint);
  }

  getBackgroundQualityConstraint(inBackground: boolean): QualityConstraint {
    const { experiments } = this.config;
    const cap = experiments.getNumber('html5_background_quality_cap');
    const isIdle = getMsSinceLastActivity() / 1000 >= experiments.getNumber('html5_background_cap_idle_secs');
    const applies = cap && inBackground && isIdle && getPreferredQuality() === 'auto';
    return applies ? capTo(cap, 'v') : unconstrainedQualityConstraint;
  }

  getLowEngagementQualityConstraint(): QualityConstraint {
    if (!this.config.hasLowEngagement) return unconstrainedQualityConstraint;
    return capTo(this.config.experiments.getNumber('low_engagement_player_quality_cap'), 'e');
  }

  applyTvSizeQualityCap(videoData: StreamingVideoData, constraint: QualityConstraint): QualityConstraint {
    if (!this.config.isTvClient()) return constraint;
    return intersectQualityConstraints(constraint, this.getSizeQualityCap(videoData));
  }

  getSizeQualityCap({ formatSet }: StreamingVideoData): QualityConstraint {
    const best = formatSet?.videoInfos[0];
    const height = best && this.isExactTvClient() ? best.video!.qualityHeight : this.getSizeFit(formatSet).maxHeight;
    return capTo(height && Math.max(height, MIN_SIZE_CAP), 'r');
  }

  private getSizeFit(formatSet: FormatSet | null): QualityConstraint {
    const size = this.getFormatFitSize(!!formatSet?.isAdaptive());
    return this.getSizeFitConstraint(size, formatSet?.videoInfos ?? []);
  }

  /** Limits the quality to the best format that hardly has to shrink to fit into `size`. */
  getSizeFitConstraint(size: Size | null, formats: readonly MediaFormat[]): QualityConstraint {
    if (!formats.length) return unconstrainedQualityConstraint;
    // Only a part of a spherical picture shows at a time, so the whole picture may be larger than the player.
    const factor = isSphericalVideo(formats[0].video!) && !isDravonDevice() ? 0.45 : 0.85;
    const fits = ({ video }: MediaFormat) =>
      !size || (video!.width * factor < size.width && video!.height * factor < size.height);
    const format = formats.find(fits) ?? formats[formats.length - 1];
    const { width, height, quality } = format.video!;
    const name = getItag(format) === '93' ? qualityFromSize(width, height) : quality;
    return createQualityConstraint('auto', name, false, 'r');
  }

  getFormatFitSize(adaptive: boolean): Size | null {
    const size = this.getDisplaySize();
    if (!size) return null;
    const countsDevicePixels = isHandheldIos() || isMacintosh() || adaptive;
    const ratio = countsDevicePixels ? Math.max(1, window.devicePixelRatio || 1) : 1;
    return { width: size.width * ratio, height: size.height * ratio };
  }

  private getDisplaySize(): Size | null {
    const { config, sizeSource } = this;
    if (config.isFullscreenOnlyDevice() && window.screen?.width) {
      return { width: window.screen.width, height: window.screen.height };
    }
    if (config.videoContainerSize) return config.videoContainerSize;
    const fillsLayout = !config.isEmbed && !sizeSource.isFullscreen() && !sizeSource.isWidescreen();
    const snapped =
      fillsLayout && this.snapsToLayout() && defaultPlayerSizes.find(([query]) => window.matchMedia(query).matches);
    return snapped ? snapped[1] : sizeSource.getPlayerSize();
  }

  private snapsToLayout(): boolean {
    const { config } = this;
    return (
      config.playerStyle === 'desktop-palmir' &&
      config.experiments.isEnabled('force_snap_player_size_for_format_size') &&
      config.isWatchPagePlayer() &&
      !config.experiments.isEnabled('force_snap_player_size_for_format_size_killswitch')
    );
  }

  /** Picture height of the best format that the device says it decodes smoothly. */
  getSmoothPlaybackHeight(formatSet: FormatSet | null): number {
    const formats = formatSet?.videoInfos ?? [];
    if (!formats.length) return 0;
    const smooth = formats[0].isSmooth === null ? undefined : formats.find((format) => format.isSmooth);
    return (smooth ?? formats[0]).video!.height;
  }

  private getDecodingCap({ formatSet }: StreamingVideoData): number {
    return this.getSmoothPlaybackHeight(formatSet) || (this.isWeakForVp9(formatSet) ? WEAK_DEVICE_HEIGHT : 0);
  }

  private getDefaultCaps(videoData: StreamingVideoData): number {
    const caps = [
      this.isPlainMobileWeb() ? MOBILE_WEB_HEIGHT : 0,
      this.getDefaultQualityCap(videoData),
      this.getHighFrameRateCap(videoData.formatSet),
    ].filter(Boolean);
    return caps.length ? Math.min(...caps) : 0;
  }

  /** The height to which an experiment limits the quality by default; 0 if there is no such limit. */
  private getDefaultQualityCap({ formatSet, ctrlValue }: StreamingVideoData): number {
    const { experiments, schedule } = this.config;
    const cap = experiments.getNumber('html5_default_quality_cap');
    const minAge = experiments.getNumber('html5_quality_cap_min_age_secs');
    const isOldEnough = !minAge || Date.now() - schedule.firstUseTime > 1000 * minAge;
    return formatSet?.isAdaptive() && !ctrlValue && isOldEnough ? cap : 0;
  }

  private getHighFrameRateCap(formatSet: FormatSet | null): number {
    const applies = formatSet?.isAdaptive() && formatSet.videoInfos.some(hasHighFrameRate);
    return applies ? this.config.experiments.getNumber('html5_hfr_quality_cap') : 0;
  }

  /** Whether this is a TV that reports exactly which heights it plays. It needs no further limits. */
  private isExactTvClient(): boolean {
    return this.config.isTvClient() && this.config.decoderCapabilities.isCodecAttributeHonoured('height');
  }

  private isWeakForVp9(formatSet: FormatSet | null): boolean {
    const best = formatSet?.videoInfos[0];
    const isWeakDevice = userAgentContains('armv7') || isDravonDevice();
    return !!best && isVp9Format(best) && isWeakDevice && !this.config.isTvClient();
  }

  private isPlainMobileWeb(): boolean {
    const { config } = this;
    return (
      config.isMobile &&
      !config.isEmbeddedPage() &&
      !isWindowsPhone() &&
      !config.experiments.isEnabled('mweb_monoview_auto_quality') &&
      !config.experiments.isEnabled('hls_for_vod')
    );
  }

  /**
   * Call when playback stalls. Returns true if that has just led to a new limit of the quality, in
   * `config.qualityConstraint`. The player then applies it with the reason "b".
   */
  recordPlaybackStall(format: MediaFormat): boolean {
    const now = nowMs();
    if (now - this.lastStallTime > STALL_MEMORY_MS) this.stallCount = 0;
    this.stallCount++;
    this.lastStallTime = now;
    const height = format.video?.qualityHeight ?? 0;
    if (this.stallCount !== STALLS_BEFORE_CAP || height <= (this.config.isMobile ? 240 : 360)) return false;
    this.config.qualityConstraint = capTo(height - 1, 'b');
    return true;
  }
}

function capTo(maxHeight: number, reason: QualityReason): QualityConstraint {
  return { minHeight: 0, maxHeight, forced: false, reason };
}

function intersectAll(...constraints: QualityConstraint[]): QualityConstraint {
  return constraints.reduce(intersectQualityConstraints);
}
