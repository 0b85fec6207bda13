import { getPreferredQuality, storePreferredQuality } from '../../base/storage/player-settings';
import { createQualityConstraint, getConstraintQuality, type QualityConstraint } from '../../media/quality-constraint';
import type { VideoPlayer } from '../video/video-player';

/**
 * Limits the video to this range of qualities. Usually also stores the choice as the viewer's preference for later
 * videos.
 */
export function chooseQualityRange(player: VideoPlayer, minimum: string, maximum: string): void {
  const constraint = createQualityConstraint(minimum, maximum, true, 'm');
  player.videoData.userQualityConstraint = constraint;
  if (tellsPreference(player, constraint)) {
    const quality = getConstraintQuality(constraint);
    console.log('Storing preferred quality', quality);
    storePreferredQuality(quality);
  }
  player.quality.applyQualityConstraint('m');
}

function tellsPreference(player: VideoPlayer, { maxHeight }: QualityConstraint): boolean {
  const { formatSet } = player.videoData;
  if (!formatSet) return true;
  if (hasOwnChoice(player)) return false;
  // The stored preference stays if it is higher than any quality of this video, and the viewer has chosen the best one
  // here.
  const preferredHeight = createQualityConstraint('auto', getPreferredQuality(), false, 's').maxHeight;
  const bestHeight = formatSet.videoInfos[0]?.video?.qualityHeight ?? 0;
  return !(preferredHeight > bestHeight && bestHeight && maxHeight === bestHeight);
}

/**
 * Whether a chosen quality applies to this video only, and isn't stored as the viewer's preference. True for formats
 * with picture and sound in one file, because they offer other qualities than most videos.
 */
function hasOwnChoice({ config, videoData }: VideoPlayer): boolean {
  if (!videoData.formatSet || videoData.formatSet.isAdaptive()) return false;
  return !config.experiments.isEnabled('html5_appletv_quality_selection_killswitch');
}

/** Returns the quality that the viewer has chosen: for this video, or as the stored preference for all videos. */
export function getChosenQuality(player: VideoPlayer): string {
  return hasOwnChoice(player) ? getConstraintQuality(player.videoData.userQualityConstraint) : getPreferredQuality();
}

export function getHighestAllowedQuality({ config, quality, videoData }: VideoPlayer): string {
  const constraint = config.experiments.isEnabled('html5_optimality_migration')
    ? quality.policy.applyTvSizeQualityCap(videoData, quality.computeQualityConstraint())
    : quality.policy.getUserQualityConstraint(videoData);
  return getConstraintQuality(constraint);
}
