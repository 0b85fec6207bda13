/*
 * Picks the media file of an ad and reports the choice, or the failure, in log pings. The files on
 * offer come from the creative that plays, which may be a redirected one, but the result is stored
 * in the ad's own selected creative. Later calls and the timeout report read it from there.
 */
import { adErrors, createAdPlayError } from '../../core/ad-errors';
import { isMobileDevice } from '../../core/devices';
import { type AdsRenderingSettings, adsSdkSettings } from '../../core/settings';
import type { DisplayContainerView } from '../../display/ad-display-container';
import type { AdVideoPlayer } from '../../display/ad-video-player';
import { getAdSystemChain } from '../../model/ad-systems';
import { LinearCreative, type MediaFile } from '../../model/creatives';
import type { VastAd } from '../../model/vast-ad';
import { isLoggingEnabled, sendAdsSdkLogPing } from '../../tracking/log-ping';
import { isServiceUrl } from '../../tracking/tracking-urls';

enum LogId {
  Chosen = 22,
  NothingPlayable = 28,
  LoadTimeout = 45,
}

/** Returns the creative that plays. Ads of the contextual network may have it in their wrapper. */
export function getPlayedCreative(ad: VastAd): LinearCreative | undefined {
  const { selectedCreative } = ad;
  // The redirected creative wins even if the ad's own creative is linear. With neither, callers
  // get undefined.
  return ad.getRedirectedCreative() ?? (selectedCreative instanceof LinearCreative ? selectedCreative : undefined);
}

const getMediaFiles = (ad: VastAd): readonly MediaFile[] => getPlayedCreative(ad)?.mediaFiles ?? [];

/** Returns the file that the player plays best, and stores it in the ad's creative. */
export function chooseAdMediaFile(
  ad: VastAd,
  player: AdVideoPlayer,
  display: DisplayContainerView,
  { bitrate, mimeTypes }: AdsRenderingSettings,
): MediaFile {
  const creative = ad.selectedCreative;
  if (!(creative instanceof LinearCreative)) throw createAdPlayError(adErrors.unexpectedLinearity);
  // The first choice is final: a later call with another bitrate returns the same file and logs
  // nothing.
  if (creative.selectedMediaFile) return creative.selectedMediaFile;
  const files = getMediaFiles(ad);
  const prefersServiceVideo = adsSdkSettings.servicePlayerMode || display.prefersServiceVideo() || isMobileDevice();
  const file = player.selectMediaFile(files, bitrate, mimeTypes, prefersServiceVideo);
  if (!file) {
    // Logged before the throw, and in service player mode too, unlike a successful choice.
    logNothingPlayable(ad, files, player);
    throw createAdPlayError(adErrors.noPlayableMediaFile);
  }
  creative.selectedMediaFile = file;
  if (!adsSdkSettings.servicePlayerMode) {
    sendAdsSdkLogPing(LogId.Chosen, { ...describeOffer(ad, files, bitrate), ...describeChoice(file) });
  }
  return file;
}

function logNothingPlayable(ad: VastAd, files: readonly MediaFile[], player: AdVideoPlayer): void {
  // Checked first to spare the work of collecting the values below. The types are listed without
  // repeats: two MP4 files and a WebM file give "video/mp4,video/webm".
  if (!isLoggingEnabled()) return;
  sendAdsSdkLogPing(LogId.NothingPlayable, {
    aid: ad.id,
    mt: [...new Set(files.map(({ mimeType }) => mimeType))].join(),
    smt: player.getSupportedMimeTypes().join(),
    hvp: files.some(({ apiFramework }) => apiFramework === 'VPAID'),
    st: getAdSystemChain(ad).join(),
  });
}

export function logMediaLoadTimeout(ad: VastAd, bitrate: number): void {
  const { selectedCreative } = ad;
  const file = selectedCreative instanceof LinearCreative ? selectedCreative.selectedMediaFile : undefined;
  // If the timeout came before a file was chosen, placeholders such as -1 keep the same keys in
  // the report.
  sendAdsSdkLogPing(LogId.LoadTimeout, {
    ...describeOffer(ad, getMediaFiles(ad), bitrate),
    ...(file ? { ...describeChoice(file), murl: file.url } : { selbr: -1, selmt: '', murl: '', iyh: '0' }),
  });
}

function describeOffer({ adSystem }: VastAd, files: readonly MediaFile[], bitrate: number): Record<string, unknown> {
  // Repeats are kept here, so the bitrates and types match by position: the second bitrate belongs
  // to the second type.
  return {
    brs: files.map(({ maxBitrate }) => maxBitrate).join(),
    mts: files.map(({ mimeType }) => mimeType).join(),
    pubbr: bitrate,
    ic: false,
    nat: false,
    as: adSystem,
  };
}

function describeChoice({ maxBitrate, mimeType, url }: MediaFile): Record<string, unknown> {
  return { selbr: maxBitrate, selmt: mimeType, iyh: isServiceUrl(url) ? '1' : '0' };
}
