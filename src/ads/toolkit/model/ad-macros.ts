import { viewabilityMacroPatterns } from '../../../base/page/ad-server-settings';
import { PlayerTypes } from '../../../base/values/player-numbers';
import type { AdError } from '../core/ad-errors';
import { adsSdkSession } from '../core/session';
import { adsSdkSettings } from '../core/settings';
import type { AdVideoPlayer } from '../display/ad-video-player';
import type { MacroValues } from '../tracking/tracking-urls';
import { getVideoIdFromAdUrl } from './ad-urls';
import type { VastAd } from './vast-ad';

/** Macros whose values come with the ad request. They are only known in the service's player. */
const requestMacros = ['CONTENT_V', 'CPN', 'DISALLOW', 'EID', 'LACT', 'VIS'];

/** VAST's code for errors that have none of their own. */
const UNDEFINED_ERROR = 900;
/** Codes of errors after which the ad can't be shown. */
const blockingErrors = [202, 1009];

/** Returns the values of macros in tracking addresses. */
export function buildTrackingMacros(ad: VastAd, player?: AdVideoPlayer): MacroValues {
  return {
    ...buildCommonMacros(ad, player),
    AD_LEN: live(() => Math.max(Math.round(1000 * ad.getDuration()), -1)),
    VOL: live(() => player && (player.isMuted() ? 0 : Math.round(100 * player.getVolume()))),
    AD_CPN: live(() => player?.getAdCpn()),
    AD_MT: live(() => toMs(player?.getCurrentTime())),
    MT: live(() => toMs(player?.getCurrentTime(PlayerTypes.Main))),
    P_W: live(() => player?.getSize()?.width),
    P_H: live(() => player?.getSize()?.height),
    RWT: [...ad.getChain().map(({ requestTime }) => requestTime), ad.createdAt],
    VIEWABILITY: 'na',
  };
}

/** Sets the macro for a measurement company's report. It is empty if the server of `url` must not get the report. */
export function setVendorViewabilityMacro(
  macros: Record<string, unknown>,
  url: string,
  name: string,
  value: string | undefined,
): void {
  macros[name] = viewabilityMacroPatterns[name].test(url) ? (value ?? '') : '';
}

/** Returns the values of macros in error addresses. Most errors occur before there is a player. */
export function buildErrorMacros({ code, message }: AdError, ad: VastAd, player?: AdVideoPlayer): MacroValues {
  return {
    ...buildCommonMacros(ad, player),
    ERRORCODE: code < 1000 ? code : UNDEFINED_ERROR,
    ERROR_MSG: message,
    VAK_ERROR: code,
    INTERNAL_ID: 0,
    BLOCKING_ERROR: Number(blockingErrors.includes(code)),
    ZV_ERROR_CODE: 3,
  };
}

function buildCommonMacros(ad: VastAd, player: AdVideoPlayer | undefined): Record<string, unknown> {
  const [namespace, type = 0, subtype = 0] = ad.getAdFormat().split('_');
  return {
    CACHEBUSTING: live(() => String(Math.floor(1e8 * (1 + Math.random()))).slice(1)),
    TIMESTAMP: live(() => new Date().toISOString()),
    WT: live(Date.now),
    ASSETURI: live(() => player?.getVideoUrl()),
    SDKV: adsSdkSession.getSdkVersionText(),
    EL: 'adunit',
    CONN: 0,
    VED: '',
    ...(adsSdkSettings.servicePlayerMode && pickRequestMacros(ad)),
    AD_ID: ad.getAdIdChain(),
    AD_SYS: ad.getAdSystemList(),
    AQI: ad.getViralQueryId() ?? '',
    AD_V: live(() => getVideoIdFromAdUrl(player?.getVideoUrl() ?? '') ?? 0),
    FORMAT_NAMESPACE: namespace,
    FORMAT_TYPE: type,
    FORMAT_SUBTYPE: subtype,
    FINAL: 1,
    BREAK_TYPE: ad.getBreakType(),
    SLOT_POS: ad.podInfo.position - 1,
    MIDROLL_POS: ad.getMidrollPosition(),
  };
}

function pickRequestMacros({ adsRequest }: VastAd): Record<string, unknown> {
  const values = adsRequest?.macroValues ?? {};
  const picked: Record<string, unknown> = {};
  for (const name of requestMacros) {
    const value = values[name];
    picked[name] = typeof value === 'function' ? live(() => value()) : value;
  }
  return picked;
}

/**
 * Returns a macro's value, for which `getValue` is called anew for each address. If the result is undefined, the value
 * is an empty text.
 */
function live(getValue: () => unknown): { toString(): string } {
  return { toString: () => String(getValue() ?? '') };
}

function toMs(seconds = 0): number {
  return Math.max(Math.round(1000 * seconds), 0);
}
