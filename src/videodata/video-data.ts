import { PlaybackError } from '../base/logging/error-with-details';
import { recordCsiTick } from '../base/logging/latency-timing';
import { makeRejectedSyncPromise } from '../base/timing/sync-promise';
import type { FormatSet } from '../media/format-set';
import type { AudioTrack } from '../media/language-tracks';
import type { StreamManifest } from '../media/manifest/stream-manifest';
import type { PlayerArgs } from './argument-parsers';
import { runSteps } from './argument-table';
import { coreSteps } from './core-arguments';
import { FormatLoader, getFormatUrlParams } from './format-loading';
import { formattedTextToPlainText } from './formatted-text';
import { furtherSteps } from './further-arguments';
import {
  capToAcceleratedQuality,
  readFormats,
  rewriteManifest,
  setFormatSet,
  setVideoManifest,
} from './loaded-formats';
import type { PlayerConfig } from './player-config';
import {
  createStoryboard,
  getStoryboardFormat,
  readMetadata,
  readPlayerResponse,
  responseSteps,
} from './player-response';
import * as reportValues from './report-values';
import type { Storyboard } from './storyboard';
import { getAudioTrack, getAvailableAudioTracks } from './tracks';
import { VideoDataQuestions } from './video-data-questions';
import { VideoInfoRequest, type VideoInfoSettings } from './video-info-request';
import type { PlayerResponse } from './video-record-types';

/** One video as one player plays it: reads its arguments, loads its formats, and publishes changes to the player. */
export class VideoData extends VideoDataQuestions {
  readonly videoInfoRequest = new VideoInfoRequest(this);

  constructor(args?: PlayerArgs | null) {
    super();
    this.setData(args);
  }

  /** Reads all arguments. Most fields keep their value if their argument is absent, so that several calls add up. */
  setData(playerArgs?: PlayerArgs | null): void {
    // Copies the arguments, because `updateData` changes them later.
    const args = { ...playerArgs };
    runSteps(this, args, [readPlayerResponse, ...coreSteps, ...furtherSteps]);
    this.playerArgs = args;
    readMetadata(this, args, false);
    runSteps(this, args, [readFormats, ...responseSteps]);
  }

  /**
   * With `reload`, reads all arguments. Without it, replaces only title, captions and other descriptions, and playback
   * goes on.
   */
  updateData(args: PlayerArgs, reload: boolean): void {
    if (reload) {
      this.setData(args);
      if (this.hasPlayableContent()) this.notifyDataLoaded();
    } else {
      readMetadata(this, args, true);
      this.publish('dataupdated');
    }
  }

  sendVideoInfoRequest(settings: VideoInfoSettings): void {
    this.videoInfoRequest.start(settings);
  }

  notifyDataLoaded(): void {
    if (this.isDisposed()) return;
    this.isLoading = false;
    this.publish('dataloaded', this.playerArgs);
  }

  // Manifest

  setVideoManifest(manifest: StreamManifest, disposeOld = false): void {
    setVideoManifest(this, manifest, disposeOld);
  }

  onManifestLoaded(manifest: StreamManifest): void {
    if (this.isDisposed()) {
      // The video is gone, so its manifest is disposed: that of a live video would go on refreshing itself.
      manifest.dispose();
      return;
    }
    const rewritten = rewriteManifest(this, manifest);
    // If there is a rewritten copy, it replaces the original. The original is disposed, because it would go on
    // refreshing itself.
    if (rewritten) manifest.dispose();
    const used = rewritten ?? manifest;
    this.setVideoManifest(used);
    if (used.isDynamic) used.subscribe('refresh', this.onManifestRefresh, this);
    recordCsiTick('mrc');
    this.notifyDataLoaded();
  }

  onManifestError(response: { status: number }): void {
    if (this.isDisposed()) return;
    this.isLoading = false;
    this.needsManifestFetch = true;
    const details = { backend: 'manifest', rc: response.status };
    this.publish('dataloaderror', new PlaybackError('manifest.net.retryexhausted', true, details));
  }

  onManifestRefresh(): void {
    if (this.isDisposed()) return;
    if (!this.manifest?.isDynamic) this.manifest?.unsubscribe('refresh', this.onManifestRefresh, this);
    this.publishNewCuePoints();
  }

  publishNewCuePoints(): void {
    const cuepoints = this.manifest?.getCuepoints(this.cuePointCount) ?? [];
    if (!cuepoints.length) return;
    this.cuePointCount += cuepoints.length;
    this.publish('cuepointupdated', cuepoints);
  }

  // Formats

  /** Chooses the formats that this device can play. Rejects if there are none. */
  loadVideoFormats(config: PlayerConfig, isAirPlayActive: boolean): PromiseLike<unknown> {
    return this.isDisposed() ? makeRejectedSyncPromise() : new FormatLoader(this, config, isAirPlayActive).load();
  }

  setFormatSet(formatSet: FormatSet): void {
    setFormatSet(this, formatSet);
  }

  capToAcceleratedQuality(): void {
    capToAcceleratedQuality(this);
  }

  /** Switches to the fallback formats, after the chosen ones turned out to be unavailable. */
  useFallbackFormatSet(): void {
    if (this.formatSet?.fallback) this.setFormatSet(this.formatSet.fallback);
  }

  getFormatUrlParams(config: PlayerConfig): Record<string, string> {
    return getFormatUrlParams(this, config);
  }

  getAvailableAudioTracks(): AudioTrack[] {
    return getAvailableAudioTracks(this);
  }

  getAudioTrack(): AudioTrack {
    return getAudioTrack(this);
  }

  // Values for requests and reports

  getPageType(config: PlayerConfig): string {
    return reportValues.getPageType(this, config);
  }

  getContentVideoIdForAd(config: PlayerConfig): string | undefined {
    return reportValues.getContentVideoIdForAd(this, config);
  }

  isAutoplayOrDetailPage(config: PlayerConfig): boolean {
    return reportValues.isAutoplayOrDetailPage(this, config);
  }

  isAutoplayPlayback(config: PlayerConfig): boolean {
    return reportValues.isAutoplayPlayback(this, config);
  }

  getLoudnessGain(config: PlayerConfig): number {
    return reportValues.getLoudnessGain(this, config);
  }

  getCurrentArgs(): PlayerArgs {
    return reportValues.getCurrentArgs(this);
  }

  getStatsArgs(): Record<string, unknown> {
    return reportValues.getStatsArgs(this);
  }

  formatLocationInfo(): string | null {
    return reportValues.formatLocationInfo(this);
  }

  // What the player shows beside the video

  getPlayerResponse(): PlayerResponse | null {
    return this.playerResponse;
  }

  getStoryboardFormat(): string | null {
    return getStoryboardFormat(this);
  }

  getStoryboard(): Storyboard | null {
    if (!this.storyboard) {
      const storyboard = createStoryboard(this);
      this.storyboard = storyboard && this.registerDisposable(storyboard);
    }
    return this.storyboard;
  }

  /** Returns the keyword's value, or null if the keyword is missing or has no value. */
  getKeywordValue(key: string): string | null {
    const value = this.keywords[key];
    return typeof value === 'string' ? value : null;
  }

  getEndscreenUrl(): string | null {
    if (this.suppressCreatorEndscreen) return null;
    const url = this.playerArgs.iv_endscreen_url || this.playerResponse?.endscreen?.endscreenUrlRenderer?.url;
    return url ? String(url) : null;
  }

  getPaidContentOverlayText(): string | undefined {
    const text = this.playerResponse?.paidContentOverlay?.paidContentOverlayRenderer?.text;
    return text ? formattedTextToPlainText(text) : this.paidContentOverlayText;
  }

  getPaidContentOverlayDurationMs(): number {
    const duration = this.playerResponse?.paidContentOverlay?.paidContentOverlayRenderer?.durationMs;
    return duration ? Number(duration) : this.paidContentOverlayDurationMs;
  }

  getThumbnailUrlByName(config: PlayerConfig, name?: string): string | undefined {
    return reportValues.getThumbnailUrlByName(this, config, name);
  }

  /** Returns the arguments to play this video again from its present position. */
  getResumePlayerArgs(): PlayerArgs {
    const args = { ...this.playerArgs };
    if (!this.isLivePlayback && this.startSeconds > 0) args.start = this.startSeconds;
    return args;
  }

  // These are methods of `Playlist`. With them, a single video can be used in place of a list.

  getCurrentVideoData(): this {
    return this;
  }

  getPlaylistId(): null {
    return null;
  }

  getWatchUrl(config: PlayerConfig): string {
    return config.getVideoUrl(this.videoId ?? '');
  }
}
