import type { PlayerArgs } from '../../videodata/argument-parsers';
import type { PlayerConfig } from '../../videodata/player-config';

/** Ad formats by the argument `attrib`, for skippable ads whose arguments don't name a format. */
const FORMATS_BY_ATTRIBUTION: Readonly<Record<string, string>> = {
  'ad-Paxon-indisplay-pv': '2_6',
  'ad-Paxon-insearch': '2_7',
};

/** The second number of an ad format such as "2_7". Any page may use formats with one of these numbers. */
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
