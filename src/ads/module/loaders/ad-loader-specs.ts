import type { AdConfig } from '../ad-config';
import type { AdModule } from '../ad-module';
import type { AdBreak } from '../breaks/ad-break';
import type { AdLoader } from './ad-loader';
import { AdRequestType } from './ad-request-type';
import { TapwellAdLoader } from './tapwell-ad-loader';

/** One attempt of a break to get an ad. */
export interface AdLoaderSpec {
  readonly requestType: number;
  create(adBreak: AdBreak, module: AdModule): AdLoader;
}

interface LoaderRule {
  readonly loader: new (adBreak: AdBreak, module: AdModule, requestType: number) => AdLoader;
  /** 0 where the video doesn't want this kind. */
  getRequestType(config: AdConfig): number;
}

/** In the order in which a break tries them. */
const loaderRules: readonly LoaderRule[] = [
  {
    loader: TapwellAdLoader,
    getRequestType: ({ tapwell, instream, paxon }) =>
      tapwell ? Number(instream) * AdRequestType.Instream + Number(paxon) * AdRequestType.SkippableInstream : 0,
  },
];

export function getAdLoaderSpecs(config: AdConfig): AdLoaderSpec[] {
  return loaderRules.flatMap(({ loader, getRequestType }) => {
    const requestType = getRequestType(config);
    return requestType ? [{ requestType, create: (adBreak, module) => new loader(adBreak, module, requestType) }] : [];
  });
}
