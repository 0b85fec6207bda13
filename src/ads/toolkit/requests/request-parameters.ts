import { addBrowserEnvironmentParams, getPageTime } from '../../../base/ads/browser-environment';
import { addUrlParams } from '../../../base/net/query-strings';
import { canShowSkippableAds, isTvOrConsoleDevice } from '../core/devices';
import { hasFlashPlugin } from '../core/flash-plugin';
import { adsSdkSession, type SlotSize } from '../core/session';
import { adsSdkSettings } from '../core/settings';
import type { AdsRequest } from '../model/ads-request';
import { getDirectActivityMonitor } from '../tracking/direct-monitor';

/** Parameters by name. The address contains them in the same order. */
export type RequestParams = Record<string, unknown>;

/** Knows the sizes of the page's slots for companions. */
export interface CompanionSlotSource {
  getSlotSizes(): readonly (readonly SlotSize[])[];
}

/** Returns what the toolkit can do, as a sum of bits. */
export function getCapabilityBits(): number {
  const { capabilityBit8, servicePlayerMode } = adsSdkSettings;
  return 1 + (canShowSkippableAds() ? 4 : 0) + (servicePlayerMode ? 0 : 15360 + (capabilityBit8 ? 8 : 0));
}

export const toHex = (bits: number) => bits.toString(16);

/** Sets parameters of an ad tag. If the new value is empty, the parameter is removed. */
export function setTagParams(url: string, params: RequestParams): string {
  return writeTagParams(url, params, (text) => text.trim() !== '');
}

/** Sets parameters of an ad tag. Removes those whose value is undefined, or for which `isKept` returns false. */
export function writeTagParams(url: string, params: RequestParams, isKept = (_text: string) => true): string {
  const texts: Record<string, string | undefined> = {};
  for (const name of Object.keys(params)) {
    const text = String(params[name] ?? '');
    texts[name] = params[name] !== undefined && isKept(text) ? text : undefined;
  }
  return addUrlParams(url, texts);
}

// Groups of parameters that several ad servers expect

export function getProgramParams({ versionDetail = '', versionName }: AdsRequest): RequestParams {
  const { appName, nativeSdkVersion } = adsSdkSession;
  return {
    ...(nativeSdkVersion && { js: `vak-${nativeSdkVersion}` }),
    ...(appName && { an: appName }),
    ...(versionName && { mv: `${versionName}.${versionDetail}` }),
  };
}

/**
 * Returns data about the page. One bit of "osd" means that ads can't be measured. On TVs, it isn't set: the page is
 * always visible.
 */
export function getEnvironmentParams(): RequestParams {
  const { msValue, topFrameRelation } = adsSdkSession;
  const isUnmeasurable = !isTvOrConsoleDevice() && getDirectActivityMonitor().isVisibilityUnknown();
  return {
    osd: isUnmeasurable ? 2050 : 2,
    ...(topFrameRelation >= 0 && { frm: topFrameRelation }),
    ...(msValue && { ms: msValue }),
    sdr: 1,
  };
}

export function getActivationParam({ playActivation }: AdsRequest): RequestParams {
  return ['auto', 'click'].includes(playActivation) ? { vpa: playActivation } : {};
}

export function getSlotSizeParam(request: AdsRequest): RequestParams {
  const { linearSlotHeight, linearSlotWidth, nonLinearSlotHeight, nonLinearSlotWidth } = request;
  return { sz: `${Math.max(linearSlotWidth, nonLinearSlotWidth)}x${Math.max(linearSlotHeight, nonLinearSlotHeight)}` };
}

export function getPageSignalParams(): RequestParams {
  const params: RequestParams = {};
  addBrowserEnvironmentParams(params);
  return { ...params, dt: getPageTime() };
}

export function getCompanionSizeParams(companionSlots: CompanionSlotSource | undefined): RequestParams {
  const size = companionSlots?.getSlotSizes()[0]?.[0];
  return { ca_type: hasFlashPlugin() ? 'flash' : 'image', ...(size && { ca_w: size[0], ca_h: size[1] }) };
}

/** Returns the milliseconds since the viewer's last action, or undefined if they aren't known. */
export function getLastActivityValue({ lastActivity, macroValues }: AdsRequest): number | undefined {
  const text = readMacro(macroValues.LACT);
  return text ? Number(text) : lastActivity;
}

export function getVisibilityValue({ macroValues }: AdsRequest): string | undefined {
  return adsSdkSettings.servicePlayerMode ? readMacro(macroValues.VIS) : undefined;
}

/**
 * Returns the macro's value as text. If the value is a function, calls it only now: its result may have changed since
 * the request was created.
 */
export function readMacro(value: unknown): string | undefined {
  const current = typeof value === 'function' ? value() : value;
  return current === undefined || current === null ? undefined : String(current);
}

/** Returns how many times in a row ads were requested for this page. */
export const countRequestsForPage = (url: unknown) => adsSdkSession.requestRepeats.countRepeatedValue(url);
