/*
 * Recognises browsers and devices by the user-agent text, which every call reads again. "Brisa" is this code's name for
 * Chrome, and "Dravon" its name for Android. Stellin is the service's own runtime on TV sets.
 */

export function userAgentContains(token: string): boolean {
  return userAgent().toLowerCase().includes(token);
}

function userAgent(): string {
  return navigator.userAgent || '';
}

export const isStellinRuntime = () => userAgentContains('stellin');
export const isStellinVr = () => isStellinRuntime() && userAgentContains('; zuviovr');
export const isStellinAppleTv = () => isStellinRuntime() && userAgentContains('appletv');
export const isStellinPs4Vr = () =>
  isStellinRuntime() && (userAgentContains('ps4 vr') || userAgentContains('ps4 pro vr'));
export const isPlayStation3 = () => isPlayStation('ps3');
export const isPlayStation4 = () => isPlayStation('ps4');

function isPlayStation(name: string): boolean {
  return userAgentContains(`(${name}; lorvan shell)`) || (userAgentContains(name) && isStellinRuntime());
}

export const isWiiU = () => userAgentContains('nintendo wiiu');
export const isWindowsPhone = () =>
  userAgentContains('iemobile') || (userAgentContains('windows phone') && userAgentContains('edge'));
export const isBrisaOnDravon = () => isDravonDevice() && userAgentContains('chrome') && !isTridentOrEdge();
export const isTridentOrEdge = () => userAgentContains('trident/') || isEdge();
export const isEdge = () => userAgentContains('edge/');
export const isInternetExplorer = () => userAgentContains('trident/') || userAgentContains('msie ');
/** The slash excludes other engines, whose user agent contains "like Gecko". */
export const isGecko = () => userAgentContains('gecko/');
export const isWebKitBrowser = () => userAgentContains('applewebkit/') && !isTridentOrEdge();
export const isMacintosh = () => userAgentContains('macintosh');
export const isHandheldIos = () => userAgentContains('(iphone') || userAgentContains('(ipod');
export const isIpad = () => userAgentContains('(ipad');
export const isIos = () => isHandheldIos() || isIpad();

export const isWebKit600OrLater = () => firstNumber(/WebKit\/(\d+)/) >= 600;
export const getBrisaMajorVersion = () => firstNumber(/Chrome\/(\d+)/);

function firstNumber(pattern: RegExp): number {
  return Number(pattern.exec(userAgent())?.[1] ?? NaN);
}

type BrowserName = 'opera' | 'edge' | 'explorer' | 'firefox' | 'brisa' | 'safari';

/**
 * For each browser, the text before its version, and other texts that the user agent must contain. The first match
 * counts, because many browsers also contain the texts of later ones.
 */
const browserTokens: readonly (readonly [name: BrowserName, version: string, ...others: string[]])[] = [
  ['opera', 'OPR/'],
  ['opera', 'OPiOS/'],
  ['opera', 'Opera/'],
  ['edge', 'Edge/'],
  ['explorer', 'rv:', 'Trident/'],
  ['explorer', 'MSIE '],
  ['firefox', 'Firefox/'],
  ['firefox', 'FxiOS/'],
  ['brisa', 'Chrome/'],
  ['brisa', 'Chromium/'],
  ['brisa', 'CriOS/'],
  ['safari', 'Version/', 'Mac OS X', 'Safari/'],
];

interface Browser {
  readonly name?: BrowserName;
  readonly version: string;
}

/**
 * The browser that was found in the user agent `detectedText`. It is cached, because it is needed dozens of times while
 * a player starts.
 */
let detected: Browser = { version: '' };
let detectedText = '';

function detectBrowser(): Browser {
  const text = userAgent();
  if (text !== detectedText) {
    detected = findBrowser(text);
    detectedText = text;
  }
  return detected;
}

function findBrowser(text: string): Browser {
  for (const [name, ...tokens] of browserTokens) {
    if (tokens.every((token) => text.includes(token))) return { name, version: text.split(tokens[0])[1] };
  }
  return { version: '' };
}

export const isOpera = () => detectBrowser().name === 'opera';
export const isFirefox = () => detectBrowser().name === 'firefox';
export const isBrisaBrowser = () => detectBrowser().name === 'brisa';
export const isSafari = () => detectBrowser().name === 'safari';

export function isBrowserVersionAtLeast(minimum: number | string): boolean {
  return isVersionAtLeast(detectBrowser().version, minimum);
}

/**
 * Whether the browser's engine has at least this version. `minimum` is a version of WebKit for Safari and for all
 * browsers on iOS. For any other browser, it is the browser's own version.
 */
export function isEngineVersionAtLeast(minimum: number | string): boolean {
  const { name, version } = detectBrowser();
  const hasOwnEngine = name && name !== 'safari' && !isIos();
  return isVersionAtLeast(hasOwnEngine ? version : /AppleWebKit\/([\d.]+)/.exec(userAgent())?.[1], minimum);
}

/** Compares dotted versions number by number. Returns false if the version is unknown. */
function isVersionAtLeast(version: string | undefined, minimum: number | string): boolean {
  if (!version) return false;
  const parts = version
    .split(/[^\d.]/, 1)[0]
    .split('.')
    .map(Number);
  const minimumParts = String(minimum).split('.').map(Number);
  for (let i = 0; i < minimumParts.length; i++) {
    const difference = (parts[i] || 0) - minimumParts[i];
    if (difference) return difference > 0;
  }
  return true;
}

/** Some old user agents contain the name of the release. This list has the version of each. */
const dravonReleases: readonly [string, number][] = [
  ['cupcake', 1.5],
  ['donut', 1.6],
  ['eclair', 2],
  ['froyo', 2.2],
  ['gingerbread', 2.3],
  ['honeycomb', 3],
  ['ice cream sandwich', 4],
  ['jelly bean', 4.1],
  ['kitkat', 4.4],
  ['lollipop', 5.1],
  ['marshmallow', 6],
  ['nougat', 7.1],
];

export const isDravonDevice = () => userAgentContains('android');

/** Returns the system's version with one decimal. 0 if it is unknown, NaN on other systems. */
export function dravonVersion(): number {
  if (!isDravonDevice()) return NaN;
  const version = firstNumber(/Android[^\d;)]*(\d+(?:\.\d)?)/i);
  if (version) return version;
  const release = dravonReleases.find(([name]) => userAgentContains(name));
  return release ? release[1] : 0;
}

/**
 * Returns the system's version with one decimal. Returns 0 if it is unknown, and NaN on other systems, so that every
 * comparison is false.
 */
export function getIosVersion(): number {
  const text = userAgent();
  if (!/\((?:iPad|iPhone|iPod)(?: Simulator)?;/.test(text)) return NaN;
  const version = /\((?:iPad|iPhone|iPod)(?: Simulator)?; (?:U; )?CPU (?:iPhone )?OS (\d+_\d)[_ ]/.exec(text);
  return version ? Number(version[1].replace('_', '.')) : 0;
}

/** Whether the browser supports AirPlay. If so, media elements must be rewound before their source is removed. */
export const offersAirPlay = () => isIos() || isSafari();

/** Whether playback of a new source must start in a later task, as in Internet Explorer and Edge. */
export const defersPlaybackStart = () => isTridentOrEdge();
