/*
 * Decides which ad servers a break asks, in which order and for which types of ad, and builds the
 * loader for an attempt. `getAdLoaderSpecs` turns the ad config into a list of plain specs by
 * running the rule table, unless a forced ad or an independent break bypasses it. `createAdLoader`
 * then turns one spec into a loader. Request types are flags joined with `|`.
 */
import { flatMap } from '../../../base/values/flat-map';
import { AdBreakKind } from '../../ad-break-position';
import type { AdConfig } from '../ad-config';
import type { AdModule } from '../ad-module';
import type { AdBreak } from '../breaks/ad-break';
import type { AdLoader } from './ad-loader';
import { AdRequestType } from './ad-request-type';
import { ForcedAdLoader } from './forced-ad-loader';
import { RondelAdLoader } from './rondel-ad-loader';
import { ForcedShelfAdLoader, ShelfAdLoader } from './shelf-ad-loader';
import { TapwellAdLoader } from './tapwell-ad-loader';
import { ZeltAdLoader } from './zelt-ad-loader';

/** Loaders, as the service numbers them. */
export enum AdLoaderKind {
  Zelt = 1,
  Tapwell = 2,
  Forced = 4,
  Rondel = 5,
  Shelf = 7,
  ForcedShelf = 8,
}

type AdLoaderClass = new (adBreak: AdBreak, module: AdModule, requestType: number) => AdLoader;

/**
 * The `Record` type makes the compiler demand an entry here for each member of the enum, so the
 * lookup in `createAdLoader` finds a class for any valid kind.
 */
const adLoaders: Readonly<Record<AdLoaderKind, AdLoaderClass>> = {
  [AdLoaderKind.Zelt]: ZeltAdLoader,
  [AdLoaderKind.Tapwell]: TapwellAdLoader,
  [AdLoaderKind.Forced]: ForcedAdLoader,
  [AdLoaderKind.Rondel]: RondelAdLoader,
  [AdLoaderKind.Shelf]: ShelfAdLoader,
  [AdLoaderKind.ForcedShelf]: ForcedShelfAdLoader,
};

/** One attempt of a break to get an ad. */
export interface AdLoaderSpec {
  readonly kind: AdLoaderKind;
  readonly requestType: number;
}

export function createAdLoader({ kind, requestType }: AdLoaderSpec, adBreak: AdBreak, module: AdModule) {
  return new adLoaders[kind](adBreak, module, requestType);
}

/** Returns which ads of the contextual ad network may play in place of the video, as flags of `AdRequestType`. */
export function getInstreamRequestTypes({ zeltSkippableInstream, zeltStandardInstream }: AdConfig): number {
  // Gives 0 if neither setting is on. The rule table turns that 0 into undefined, so that no
  // loader is created for it.
  return (
    (zeltStandardInstream ? AdRequestType.Instream : 0) | (zeltSkippableInstream ? AdRequestType.SkippableInstream : 0)
  );
}

/**
 * The rules are pairs in a list, not a map by kind, because a kind may occur twice: Zelt is tried
 * early for instream ads and last for overlays.
 */
type LoaderRule = readonly [kind: AdLoaderKind, getRequestType: (config: AdConfig) => number | undefined];

/**
 * The loaders in the order in which a break tries them. If a function returns undefined, the video doesn't use that
 * loader.
 */
const loaderRules: readonly LoaderRule[] = [
  [
    AdLoaderKind.Rondel,
    ({ rondel, instream, paxon, invideo, mpu }) =>
      rondel
        ? (instream || paxon ? AdRequestType.Instream : 0) |
          (invideo ? AdRequestType.Overlay : 0) |
          (mpu ? AdRequestType.Companion : 0)
        : undefined,
  ],
  [
    AdLoaderKind.Tapwell,
    ({ tapwell, instream, paxon, invideo, mpu, sffb }) =>
      (tapwell &&
        (instream ? AdRequestType.Instream : 0) |
          (paxon ? AdRequestType.SkippableInstream : 0) |
          (invideo && sffb ? AdRequestType.Overlay : 0) |
          (mpu && sffb ? AdRequestType.Companion : 0)) ||
      undefined,
  ],
  [AdLoaderKind.Zelt, (config) => getInstreamRequestTypes(config) || undefined],
  [
    AdLoaderKind.Shelf,
    ({ independentBreakOffsets, pla }) => (pla && !independentBreakOffsets ? AdRequestType.ProductShelf : undefined),
  ],
  [AdLoaderKind.Zelt, ({ sffb, zelt }) => (sffb && zelt ? AdRequestType.Overlay : undefined)],
];

export function getAdLoaderSpecs(config: AdConfig, breakKind: number): AdLoaderSpec[] {
  if (config.forcedAd) return [getForcedSpec(config)];
  // Independent breaks skip the table: they get the shelf or, without `pla`, no loader. The
  // table's shelf rule is off in this mode, so other breaks don't ask for the shelf as well.
  if (config.independentBreakOffsets && breakKind === AdBreakKind.Independent) {
    return config.pla ? [{ kind: AdLoaderKind.Shelf, requestType: AdRequestType.ProductShelf }] : [];
  }
  // Compares with undefined because 0 is a valid request type here: a config with `rondel` but
  // none of its ad types still yields a Rondel spec with type 0.
  return flatMap(loaderRules, ([kind, getRequestType]) => {
    const requestType = getRequestType(config);
    return requestType === undefined ? [] : [{ kind, requestType }];
  });
}

/** Returns the loader for an ad that is being tested. */
function getForcedSpec({ forceAdType }: AdConfig): AdLoaderSpec {
  // A missing `forceAdType` isn't an error; it leads to the general forced loader.
  return forceAdType?.toLowerCase() === 'pla'
    ? { kind: AdLoaderKind.ForcedShelf, requestType: AdRequestType.ProductShelf }
    : { kind: AdLoaderKind.Forced, requestType: 0 };
}
