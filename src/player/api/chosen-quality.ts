import { getPreferredQuality, storePreferredQuality } from '../../base/storage/player-settings';
import { createQualityConstraint, getConstraintQuality, type QualityConstraint } from '../../media/quality-constraint';
import type { VideoPlayer } from '../video/video-player';

/** Holds the video within the range, and mostly keeps it as the viewer's preference for later ones. */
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
  // The best quality of one video says nothing about a viewer who prefers a higher one.
  const preferredHeight = createQualityConstraint('auto', getPreferredQuality(), false, 's').maxHeight;
  const bestHeight = formatSet.videoInfos[0]?.video?.qualityHeight ?? 0;
  return !(preferredHeight > bestHeight && bestHeight && maxHeight === bestHeight);
}

/** A stream that holds picture and sound together offers other qualities than most, so that its choice stays its own. */
function hasOwnChoice({ config, videoData }: VideoPlayer): boolean {
  if (!videoData.formatSet || videoData.formatSet.isAdaptive()) return false;
  return !config.experiments.isEnabled('html5_appletv_quality_selection_killswitch');
}

/** What the viewer has asked for. */
export function getChosenQuality(player: VideoPlayer): string {
  return hasOwnChoice(player) ? getConstraintQuality(player.videoData.userQualityConstraint) : getPreferredQuality();
}

export function getHighestAllowedQuality({ config, quality, videoData }: VideoPlayer): string {
  const constraint = config.experiments.isEnabled('html5_optimality_migration')
    ? quality.policy.applyTvSizeQualityCap(videoData, quality.computeQualityConstraint())
    : quality.policy.getUserQualityConstraint(videoData);
  return getConstraintQuality(constraint);
}
