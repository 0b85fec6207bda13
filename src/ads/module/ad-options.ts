import { hasOwn } from '../../base/values/own-properties';
import type { AdModule } from './ad-module';

/** What the page may ask of the ads by name. */
const adOptions: Readonly<Record<string, (module: AdModule) => unknown>> = {
  addata: ({ adConfig, created }) => (created ? adConfig.describe() : {}),
  adstate: (module) => module.getAdState(),
  midrollfreqcap: ({ adConfig, created }) => (created ? Math.max(adConfig.midrollFreqCap, 0) : 0),
  breakscount: ({ scheduler }) => scheduler?.breaks.length ?? 0,
  displaystate: ({ scheduler }) => scheduler?.currentBreak?.ad?.getDisplayState(),
  getContentVideoData({ contentVideoData, created }) {
    if (!created) return undefined;
    const { adModule, partnerTrackingToken, title, videoId } = contentVideoData;
    return { adModule, partnerTrackingToken, title, videoId };
  },
  loadedadbreaks: ({ scheduler }) => [...(scheduler?.cueRanges.keys() ?? [])].map(() => ({ isInterruptive: true })),
};

export function readAdOption(module: AdModule, name: string): unknown {
  return hasOwn(adOptions, name) ? adOptions[name](module) : undefined;
}
