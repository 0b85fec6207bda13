import { addUrlParams } from '../base/net/query-strings';
import { documentsBlankImageUrl, documentsThumbnailUrl } from '../base/page/service-settings';
import { getItag } from '../media/media-format';
import { isAbsent, type PlayerArgs } from './argument-parsers';
import { describeArguments } from './argument-table';
import { coreArguments } from './core-arguments';
import { furtherArguments, metadataArguments } from './further-arguments';
import type { PlayerConfig } from './player-config';
import { getThumbnailUrl } from './thumbnails';
import type { VideoDataQuestions } from './video-data-questions';

/** Ads of this format are shown within a page. They are reported with that page's own type instead of "adunit". */
const IN_PAGE_AD_FORMAT = '1_5';

/** Partner id of videos inside the parent company's documents. */
const DOCUMENTS_PARTNER_ID = 30;
/** Not every video has images with these names. So their addresses are never guessed from the video's id. */
const OPTIONAL_THUMBNAILS = ['pop1.jpg', 'pop2.jpg', 'sddefault.jpg', 'hq720.jpg', 'maxresdefault.jpg'];

export function getPageType(record: VideoDataQuestions, config: PlayerConfig): string {
  return record.isAd() && record.adFormat !== IN_PAGE_AD_FORMAT ? 'adunit' : config.pageType;
}

/** Returns the id of the video that this ad interrupts, or undefined if this video isn't an ad. */
export function getContentVideoIdForAd(record: VideoDataQuestions, config: PlayerConfig): string | undefined {
  return record.isAd() && record.videoId !== config.videoId ? config.videoId : undefined;
}

export function isAutoplayOrDetailPage(record: VideoDataQuestions, config: PlayerConfig): boolean {
  return record.isAutoplay || getPageType(record, config) === 'detailpage';
}

/** Whether playback is reported as started by the player, not by the viewer. */
export function isAutoplayPlayback(record: VideoDataQuestions, config: PlayerConfig): boolean {
  if (!isAutoplayOrDetailPage(record, config)) return false;
  return getPageType(record, config) !== 'detailpage' || record.autonav || record.reloadCount > 0;
}

/**
 * Returns the factor that lowers the volume of loud videos to the normal loudness. For quiet videos it is 1: they
 * aren't made louder.
 */
export function getLoudnessGain(record: VideoDataQuestions, config: PlayerConfig): number {
  const gain = Math.min(1, 10 ** (-record.relativeLoudness / 20));
  return gain || (record.isAd() && config.experiments.getNumber('html5_default_ad_gain')) || 1;
}

/** Returns the video's present values under the names of its arguments. */
export function getCurrentArgs(record: VideoDataQuestions): PlayerArgs {
  return describeArguments(record, [...coreArguments, ...furtherArguments, ...metadataArguments]);
}

/** Returns the values that describe the video in every statistics report. */
export function getStatsArgs(record: VideoDataQuestions): Record<string, unknown> {
  const { videoFormat, audioFormat, videoId, sdetail, partnerId, osid } = record;
  const args: Record<string, unknown> = {
    plid: record.playbackId,
    ei: record.eventId,
    list: record.playlistId,
    cpn: record.clientPlaybackNonce,
  };
  if (videoFormat) {
    args.fmt = getItag(videoFormat);
    const audioItag = audioFormat && getItag(audioFormat);
    if (audioItag && audioItag !== args.fmt) args.afmt = audioItag;
  }
  if (videoId) args.v = videoId;
  if (record.isForcedMute) args.infringe = 1;
  if (record.startedByApi) args.splay = 1;
  if (record.isLivePlayback) args.live = record.isLiveDvr ? 'dvr' : 'live';
  if (record.isAutoplay) args.autoplay = 1;
  if (sdetail) args.sdetail = sdetail;
  if (partnerId) args.partnerid = partnerId;
  if (osid) args.osid = osid;
  return args;
}

export function formatLocationInfo(record: VideoDataQuestions): string | null {
  const info = record.nubrelLocationInfo;
  if (!info) return null;
  const { latitudeE7, longitudeE7, locationRadiusMeters, locationOverrideToken } = info;
  const place = !isAbsent(latitudeE7) && !isAbsent(longitudeE7) ? `${latitudeE7},${longitudeE7}` : ',';
  const permission = info.clientPermissionState ?? 0;
  return [place, permission, locationRadiusMeters ?? '', locationOverrideToken ?? ''].join(',');
}

export function getThumbnailUrlByName(
  record: VideoDataQuestions,
  config: PlayerConfig,
  name = 'hqdefault.jpg',
): string | undefined {
  const { thumbnails, videoId, partnerId } = record;
  if (partnerId === DOCUMENTS_PARTNER_ID) return thumbnails['default.jpg'] ?? getDocumentThumbnailUrl(record);
  const canBuild = videoId && !config.hidesServiceLinks && !OPTIONAL_THUMBNAILS.includes(name);
  return thumbnails[name] ?? (canBuild ? getThumbnailUrl(config, videoId, name) : undefined);
}

function getDocumentThumbnailUrl({ videoId, authUser, authKey }: VideoDataQuestions): string {
  if (!videoId) return documentsBlankImageUrl;
  return addUrlParams(documentsThumbnailUrl, { id: videoId, authuser: authUser, authkey: authKey });
}
