import { getIosVersion, isIos, isWebKitBrowser, userAgentContains } from '../../../base/page/user-agent';
import { flatMap } from '../../../base/values/flat-map';
import { hasOwn } from '../../../base/values/own-properties';
import { adErrors, createAdLoadError } from '../core/ad-errors';
import { canShowSkippableAds } from '../core/devices';
import { isAdsExperimentActive } from '../core/experiments';
import { adsSdkSettings } from '../core/settings';
import { readUrlParams } from '../core/url-params';
import { sendAdsSdkLogPing } from '../tracking/log-ping';

/** Converts a parameter's text into its value. Returns undefined if the text is invalid. */
type ValueReader = (text: string) => unknown;

const readText: ValueReader = (text) => text;
const readNumber: ValueReader = (text) => (Number.isNaN(Number(text)) ? undefined : Number(text));
const readList: ValueReader = (text) => text.split(/[+,\s]/);
const readFlag: ValueReader = (text) => {
  if (/^(true|1)$/i.test(text)) return true;
  return /^(false|0)$/i.test(text) ? false : undefined;
};
const readOneOf =
  (...values: readonly unknown[]): ValueReader =>
  (text) =>
    values.find((value) => String(value) === text);

/** Parameters that publishers may set in an ad tag of the contextual network. */
const settingReaders: Readonly<Record<string, ValueReader>> = {
  adsafe: readOneOf('ultrahigh', 'high', 'medium'),
  cust_age: readOneOf(1000, 1001, 1002, 1003, 1004, 1005, 1006),
  cust_gender: readOneOf(1, 2),
  targeting: readOneOf('content', 'site', 'site_content'),
  videoad_start_delay: readNumber,
  slotname: readText,
  adtest: (text) => text === 'on' || readFlag(text),
  scs: readFlag,
  alternate_ad_url: readText,
  channel: readList,
  cpm: readNumber,
  description_url: readText,
  eid: readText,
  overlay: readFlag,
  host: readText,
  h_ch: readList,
  ht_id: readNumber,
  lsv: readFlag,
  max_ad_duration: readNumber,
  min_ad_duration: readNumber,
  sdmax: readNumber,
  client: readText,
  t_pzv: readText,
  sdki: (text) => Number.parseInt(text, 16) || 0,
  tfcd: readNumber,
  pucrd: readText,
  video_format: readNumber,
  video_cpm: readNumber,
  loeid: readText,
  zv_pt: readText,
  zvdevice: readText,
  zvdevicever: readText,
  dbp: readText,
  ms: readText,
  url: readText,
  avo: readText,
  v_p: readText,
  ad_block: readNumber,
  adsid: readText,
};

/** Settings by the name of the parameter. */
export interface ContextualTagSettings {
  adTypes: readonly string[];
  adsafe: string;
  videoad_start_delay: number;
  adtest: boolean;
  scs: boolean;
  lsv: boolean;
  max_ad_duration: number;
  min_ad_duration: number;
  tfcd: number;
  t_pzv: string;
  channel?: readonly string[];
  h_ch?: readonly string[];
  client?: string;
  description_url?: string;
  eid?: string;
  ad_block?: number;
  sdki?: number;
  sdmax?: number;
  host?: string;
  overlay?: boolean;
  url?: string;
  video_format?: number;
  ms?: string;
  readonly [name: string]: unknown;
}

export function createContextualTagSettings(): ContextualTagSettings {
  return {
    adTypes: ['video'],
    adsafe: 'high',
    videoad_start_delay: 1,
    adtest: false,
    scs: true,
    lsv: false,
    max_ad_duration: 100_000,
    min_ad_duration: 0,
    tfcd: -1,
    t_pzv: 'exclude',
  };
}

/** Whether the publisher only wants images that lie over the video. */
export const readOverlayFlag = (adTagUrl: string) =>
  readFlag(String(readUrlParams(adTagUrl).overlay)) as boolean | undefined;

export function readContextualTagSettings(adTagUrl: string): ContextualTagSettings {
  const params = readUrlParams(adTagUrl);
  const values: Record<string, unknown> = {};
  for (const name of Object.keys(params)) {
    const value = hasOwn(settingReaders, name) ? settingReaders[name](String(params[name])) : undefined;
    if (value !== undefined) values[name] = value;
  }
  const settings = { ...createContextualTagSettings(), ...values };
  settings.adTypes = resolveContextualAdTypes(settings.adTypes, params.ad_type && String(params.ad_type));
  return settings;
}

const imageTypes: readonly string[] = ['flash', 'image', 'staticimage'];
const videoTypes: readonly string[] = ['bumpervideo', 'skippablevideo', 'standardvideo', 'video'];
const allowedTypes: readonly string[] = [...imageTypes, ...videoTypes, 'text'];
const BUMPER_EXPERIMENT = 413051060;

export const hasImageType = (types: readonly string[]) => types.some((type) => imageTypes.includes(type));
export const hasVideoType = (types: readonly string[]) => types.some((type) => videoTypes.includes(type));

/**
 * Returns the types of ads to request: those in `text` or, if it is empty, those in `types`. Throws if a type is
 * unknown.
 */
export function resolveContextualAdTypes(
  types: readonly string[],
  text: string | undefined,
  withoutImages = false,
): readonly string[] {
  const wanted = text ? text.split('_') : types;
  if (!wanted.every((type) => allowedTypes.includes(type))) {
    throw createAdLoadError(adErrors.invalidValue, undefined, 'ad_type', text);
  }
  logInlineSupport(wanted);
  const kept = withoutImages ? wanted.filter((type) => !imageTypes.includes(type)) : wanted;
  return canShowSkippableAds() ? kept : replaceSkippableTypes(kept);
}

const INLINE_LOG_ID = 53;

/** Logs requests from iOS: in other apps than browsers, ads may be unable to play inside the page. */
function logInlineSupport(types: readonly string[]): void {
  if (!isIos() || adsSdkSettings.servicePlayerMode) return;
  sendAdsSdkLogPing(INLINE_LOG_ID, {
    playsInline: false,
    iOS_version: getIosVersion(),
    wv: isWebKitBrowser() && !['coast', 'safari/', 'crios/'].some(userAgentContains),
    rq_video: types.includes('video'),
    rq_skip: types.includes('skippablevideo'),
    dis_cp: false,
  });
}

/** Replaces types that include skippable ads, such as "video", because this device can't show such ads. */
function replaceSkippableTypes(types: readonly string[]): readonly string[] {
  const hasBumpers = !adsSdkSettings.servicePlayerMode && isAdsExperimentActive(BUMPER_EXPERIMENT);
  const videos = hasBumpers ? ['standardvideo', 'bumpervideo'] : ['standardvideo'];
  const replaced = flatMap(types, (type) => (type === 'video' ? videos : type === 'skippablevideo' ? [] : [type]));
  if (replaced.length === 0) throw createAdLoadError(adErrors.unsupportedAdType, undefined, 'skippablevideo');
  return replaced;
}

/** Width and height of the images that the network offers. */
const imageSizes = [
  [200, 200],
  [250, 250],
  [300, 250],
  [336, 280],
  [450, 50],
  [468, 60],
  [480, 70],
  [728, 90],
] as const;
/** Maximum height of images that lie over a video. */
const MAX_OVERLAY_HEIGHT = 90;

/** Returns the image sizes that fit into the slot. Outside the player, the ad's controls need some space. */
export function buildImageSizeList(
  isOverlay: boolean | undefined,
  width: number,
  slotHeight: number,
  isFullSlot: boolean,
): string {
  const { servicePlayerMode } = adsSdkSettings;
  const height = isOverlay ? Math.min(slotHeight, MAX_OVERLAY_HEIGHT) : slotHeight;
  const [marginX, marginY] = servicePlayerMode ? [0, 0] : [15, 65];
  const takesFlatOnes = servicePlayerMode || !isFullSlot;
  const fitting = imageSizes.filter(([w, h]) => {
    if (width - marginX >= w && height - marginY >= h) return true;
    return takesFlatOnes && h <= MAX_OVERLAY_HEIGHT && width >= w && height >= h;
  });
  return fitting.map((size) => size.join('x')).join();
}
