import { type QualityName, qualityFromSize } from '../media/quality-names';

/** A format as the answer about a video describes it. */
export type FormatRecord = URLSearchParams;

/** Best first. */
const videoCodecs = [/av01/, /vp0?9/, /avc1/];
const audioCodecs = [/opus/, /mp4a/];
/** A codec whose pictures are so much smaller than another's comes after it. */
const SMALL_FACTOR = 1.5;

const getSize = (format: FormatRecord) => format.get('size')!.split('x').map(Number);
const getHeight = (format: FormatRecord) => getSize(format)[1];

/**
 * The formats with which the player will begin, told before the player is there; nothing where it isn't sure. The player
 * goes by more, for devices that are rare, and doesn't depend on this.
 */
export function chooseFormatsEarly(
  formats: readonly FormatRecord[],
  preset: QualityName,
): [video: FormatRecord, audio: FormatRecord] | undefined {
  const playable = formats.filter((format) => MediaSource.isTypeSupported(format.get('type')!));
  const groupBy = (codecs: readonly RegExp[]) =>
    codecs.map((codec) => playable.filter((format) => codec.test(format.get('type')!))).filter((group) => group.length);
  const pictures = groupBy(videoCodecs);
  const [sounds] = groupBy(audioCodecs);
  const getTallest = (group: readonly FormatRecord[]) => Math.max(...group.map(getHeight));
  const tallest = Math.max(...pictures.map(getTallest));
  const isSmall = (group: readonly FormatRecord[]) => tallest > SMALL_FACTOR * getTallest(group);
  const ranked = [...pictures.filter((group) => !isSmall(group)), ...pictures.filter(isSmall)];
  const fitting = ranked
    .map((group) => group.filter((format) => qualityFromSize(...(getSize(format) as [number, number])) === preset))
    .find((group) => group.length);
  // Among several frame rates, or depths of colour, the device decides.
  if (fitting?.length !== 1 || !sounds) return undefined;
  const best = sounds.sort((a, b) => Number(b.get('bitrate')) - Number(a.get('bitrate')));
  const sound = best.find((format) => format.get('isDefault') === '1') ?? best[0];
  return [fitting[0], sound].every(beginsWithHeaders) ? [fitting[0], sound] : undefined;
}

/** Else the first request doesn't bring them with the first media. */
function beginsWithHeaders(format: FormatRecord): boolean {
  const [initStart, initEnd, indexStart] = `${format.get('init')}-${format.get('index')}`.split('-').map(Number);
  return initStart === 0 && indexStart === initEnd + 1 && format.has('clen');
}
