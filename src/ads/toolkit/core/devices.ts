import {
  dravonVersion,
  getIosVersion,
  isDravonDevice,
  isHandheldIos,
  isIos,
  isIpad,
  userAgentContains,
} from '../../../base/page/user-agent';
import { adsSdkSettings } from './settings';

const tvAndConsoleTokens = [
  'bdkey',
  'playstation',
  'roku',
  'xbox',
  'appletv',
  'norbixtv',
  'hbbtv',
  'netcast.tv',
  'opera tv',
  'pov_tv',
  'smart-tv',
  'smarttv',
  'tv store',
  'omi/',
];

export function isTvOrConsoleDevice(): boolean {
  if (tvAndConsoleTokens.some(userAgentContains)) return true;
  return ['presto', 'linux'].every(userAgentContains) && !['x11', 'android', 'mobi'].some(userAgentContains);
}

export const isPhone = () => isHandheldIos() || (isDravonDevice() && userAgentContains('mobile'));
export const isMobileDevice = () => isPhone() || isIpad() || isDravonDevice();

/** Before version 4, Dravon's browser can't show a page's own elements over a video. */
const isOldDravonDevice = () => dravonVersion() < 4;

/** False on devices that play ads in their own player, which has no skip button. */
export function canShowSkippableAds(): boolean {
  if (isHandheldIos()) return adsSdkSettings.servicePlayerMode && getIosVersion() >= 10;
  if (isOldDravonDevice()) return false;
  return adsSdkSettings.servicePlayerMode || !isTvOrConsoleDevice();
}

/** Whether ads must play in the same player as the content. Some devices play only one video of a page at a time. */
export function mustPlayAdsInContentPlayer(): boolean {
  return adsSdkSettings.embeddedInPlayer || isIos() || isOldDravonDevice() || isTvOrConsoleDevice();
}

/** Whether the toolkit plays ads in its own media element and can show its UI over them. */
export function canUseSdkAdUi(display: { usesServicePlayer(): boolean } | undefined): boolean {
  if (!display || display.usesServicePlayer() || adsSdkSettings.servicePlayerMode) return false;
  return !isHandheldIos() && !isTvOrConsoleDevice() && !isOldDravonDevice();
}
