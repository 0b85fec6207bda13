import type { VideoInfo } from '../media-format';
import { isMimeTypeSupported } from '../mime-support';

const VP9_TYPE = 'video/webm; codecs="vp9"';
/** VP9 with more than 8 bits per sample, as for HDR. */
const VP9_PROFILE_2_TYPE = 'video/webm; codecs="vp9.2"';
const TRANSFER_CHARACTERISTICS = new Map([
  ['smpte2084', '16'],
  ['arib-std-b67', '18'],
]);

let isVp9NewMimeEnabled = false;
let checksVp9Strings: boolean | undefined;

/** From now on all VP9 types get full codec strings, without a test whether the browser reads them. */
export function useFullVp9CodecStrings(): void {
  isVp9NewMimeEnabled = true;
}

/** Whether the browser reads full VP9 codec strings: then it accepts a valid one and refuses an invalid one. */
function canCheckVp9Strings(): boolean {
  checksVp9Strings ??=
    isMimeTypeSupported('video/webm; codecs="vp09.02.51.10.01.09.16.09"') &&
    !isMimeTypeSupported('video/webm; codecs="vp09.02.51.10.01.09.99.99"');
  return checksVp9Strings;
}

/** Replaces a short VP9 type by one with the full codec string, if the browser reads that. */
export function rewriteVp9MimeType(mimeType: string, video: Pick<VideoInfo, 'primaries' | 'eotf'>): string {
  if (mimeType !== VP9_TYPE && mimeType !== VP9_PROFILE_2_TYPE) return mimeType;
  if (!isVp9NewMimeEnabled && !canCheckVp9Strings()) return mimeType;
  if (mimeType === VP9_TYPE) return 'video/webm; codecs="vp09.00.51.08.01.01.01.01"';
  const colour = video.primaries === 'bt2020' ? '09' : '01';
  const transfer = TRANSFER_CHARACTERISTICS.get(video.eotf) ?? '01';
  return `video/webm; codecs="vp09.02.51.10.01.${colour}.${transfer}.${colour}"`;
}
