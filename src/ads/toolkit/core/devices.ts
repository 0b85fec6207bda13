import {
  dravonVersion,
  getIosVersion,
  isDravonDevice,
  isHandheldIos,
  userAgentContains,
} from '../../../base/page/platform-tests';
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

/** Some devices play every ad in a player of their own, without a way past it. */
export function canShowSkippableAds(): boolean {
  if (isHandheldIos()) return adsSdkSettings.servicePlayerMode && getIosVersion() >= 10;
  if (dravonVersion() < 4) return false;
  return adsSdkSettings.servicePlayerMode || !isTvOrConsoleDevice();
}
