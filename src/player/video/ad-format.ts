import type { PlayerArgs } from '../../videodata/argument-parsers';
import type { PlayerConfig } from '../../videodata/player-config';

/** Ad formats by attribution name, for skippable ads that name no format. */
const FORMATS_BY_ATTRIBUTION: Readonly<Record<string, string>> = {
  'ad-Paxon-indisplay-pv': '2_6',
  'ad-Paxon-insearch': '2_7',
};

/** Any page may name a format with one of these second numbers, such as "2_7". */
const OPEN_FORMATS: readonly number[] = [5, 6, 7, 8, 10];

/** Returns the ad format that a video's arguments name, or undefined if this page may not use it. */
export function chooseAdFormat(args: PlayerArgs, config: PlayerConfig): string | undefined {
  const format = String(args.adformat || FORMATS_BY_ATTRIBUTION[String(args.attrib)] || '');
  const match = /^(\d*)_(\d*)(?:_\d*)?$/.exec(format);
  if (!match) return undefined;
  const [first, second] = match.slice(1).map(Number);
  const isOpen = OPEN_FORMATS.includes(second) && !(first === 1 && second === 8);
  return config.isEmbed || config.isTrustedEmbedder || isOpen ? format : undefined;
}
