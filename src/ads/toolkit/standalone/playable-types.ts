import { dravonVersion, isDravonDevice, isIos } from '../../../base/page/user-agent';

const iosStreamTypes = ['application/x-mpegurl', 'application/vnd.apple.mpegurl'];
const dravonTypes = ['video/mp4', 'video/3gpp'];

/** Whether this type of file can be played. Corrects `canPlayType` for devices where it returns a wrong answer. */
export function isPlayableType(mimeType: string, element: HTMLVideoElement): boolean {
  const type = mimeType.toLowerCase();
  const isOneOf = (types: readonly string[]) => types.some((name) => type.includes(name));
  if (!type.trim() || (dravonVersion() >= 2.3 && type.includes('application/ogg'))) return false;
  if (isDravonDevice() && isOneOf(dravonTypes)) return true;
  return (isIos() && isOneOf(iosStreamTypes)) || element.canPlayType(type) !== '';
}
