import { sendPing } from '../../../base/net/pings';
import type { VideoData } from '../../../videodata/video-data';
import { getAdsSdkFlags } from '../../toolkit/core/settings';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import type { VastAd } from '../../toolkit/model/vast-ad';
import { makeDefaultWhyThisAdInfo } from '../why-this-ad';

/*
 * Data and functions for host pages that draw an ad UI of their own. The field names are fixed, because these pages use
 * them.
 */

/** Builds the data of the event "onAdInfoChange". */
export function buildAdInfoRecord(adsManager: AdsManager, adSystem: number, videoData: VideoData) {
  const ad = adsManager.peekCurrentAd();
  const { lengthSeconds, videoId } = videoData;
  return {
    clickThroughUrl: ad?.getClickThroughUrl() ?? '',
    isSkippable: ad?.isSkippable() ?? false,
    isBumper: ad?.isBumper() ?? false,
    skip: () => adsManager.skip(),
    skipShown: () => adsManager.reportSkipShown(),
    skipTime: ad?.getSkipOffsetSeconds(lengthSeconds) || 0,
    videoId: videoId ?? '',
    videoUrl: videoId ? '' : (ad?.getMediaUrl() ?? ''),
    adSystem,
    ...buildAdReasons(ad),
    whyThisAdClicked: () => adsManager.whyThisAdClicked(),
    whyThisAdClosed: () => adsManager.whyThisAdClosed(),
    ...makeMuteCommands(adsManager),
    sendAdsPing: (url: string) => sendPing(url),
  };
}

/**
 * Returns the functions by which the page mutes an ad. `muteAd` also reports a click on "mute", unless the page has
 * already reported it by `muteAdClicked`.
 */
function makeMuteCommands(adsManager: AdsManager) {
  let isClickTold = false;
  return {
    muteAdClicked() {
      isClickTold = true;
      adsManager.muteAdClicked();
    },
    muteAd() {
      if (!isClickTold) adsManager.muteAdClicked();
      isClickTold = false;
      adsManager.muteAd();
    },
  };
}

/** Returns the texts that explain why the ad is shown, and those for muting it. */
export function buildAdReasons(ad: VastAd | undefined) {
  return { whyThisAdInfo: buildWhyThisAdInfoRecord(ad), muteAdInfo: buildMuteAdInfoRecord(ad) };
}

function buildWhyThisAdInfoRecord(ad: VastAd | undefined) {
  const hasDefault = ad && getAdsSdkFlags().isEnabled('set_default_wta_if_missing_for_externs');
  const info = ad?.getExtension('why_this_ad', true) ?? (hasDefault ? makeDefaultWhyThisAdInfo() : undefined);
  if (!info) return undefined;
  return {
    menuTitle: info.menuText,
    closeButton: info.gotItText,
    targetingReasonHeader: info.targetingReasonHeader,
    targetingReasons: [...info.targetingReasons],
    adSettingsLink: [...(info.genericMessageParts ?? [])],
    controlText: info.controlText,
  };
}

function buildMuteAdInfoRecord(ad: VastAd | undefined) {
  const info = ad?.getExtension('mute', true);
  if (!info) return undefined;
  const { goneText, hoverText, questionText, surveyOptions, undoText } = info;
  return { goneText, questionText, undoText, hoverText, surveyOptions: surveyOptions.map((option) => ({ ...option })) };
}
