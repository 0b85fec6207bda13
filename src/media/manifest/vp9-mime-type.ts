import type { VideoInfo } from '../media-format';
import { isMimeTypeSupported } from '../mime-support';

const VP9_TYPE = 'video/webm; codecs="vp9"';
/** The type of VP9 video with more than 8 bits per colour, as for HDR. */
const VP9_PROFILE_2_TYPE = 'video/webm; codecs="vp9.2"';
const TRANSFER_CHARACTERISTICS = new Map([
  ['smpte2084', '16'],
  ['arib-std-b67', '18'],
]);

let isVp9NewMimeEnabled = false;
let checksVp9Strings: boolean | undefined;

/** Gives all VP9 types full codec strings from now on, without testing whether the browser understands them. */
export function useFullVp9CodecStrings(): void {
  isVp9NewMimeEnabled = true;
}

/** Whether the browser understands full VP9 codec strings. If so, it accepts a valid one and refuses an invalid one. */
function canCheckVp9Strings(): boolean {
  checksVp9Strings ??=
    isMimeTypeSupported('video/webm; codecs="vp09.02.51.10.01.09.16.09"') &&
    !isMimeTypeSupported('video/webm; codecs="vp09.02.51.10.01.09.99.99"');
  return checksVp9Strings;
}

/** Returns the type with a full codec string instead of a short one, if the browser understands that. */
export function rewriteVp9MimeType(mimeType: string, video: Pick<VideoInfo, 'primaries' | 'eotf'>): string {
  if (mimeType !== VP9_TYPE && mimeType !== VP9_PROFILE_2_TYPE) return mimeType;
  if (!isVp9NewMimeEnabled && !canCheckVp9Strings()) return mimeType;
  if (mimeType === VP9_TYPE) return 'video/webm; codecs="vp09.00.51.08.01.01.01.01"';
  const colour = video.primaries === 'bt2020' ? '09' : '01';
  const transfer = TRANSFER_CHARACTERISTICS.get(video.eotf) ?? '01';
  return `video/webm; codecs="vp09.02.51.10.01.${colour}.${transfer}.${colour}"`;
}
