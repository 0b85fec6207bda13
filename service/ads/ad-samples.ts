import type { SampleExtras } from '../catalogue';
import { writeAdXml } from './ad-xml';

/** The ads of a sample. */
export interface AdOptions {
  /** When ads come. "0,20,-1" means before the video, at second 20, and after the video. */
  slots: string;
  /** Name of a special answer that the ad server gives. Default: an ordinary ad. */
  tagName?: string;
  /** More player arguments. */
  getArgs?(adOrigin: string): Record<string, string | number>;
}

export const adSamples: ({ id: string; title: string } & SampleExtras)[] = [
  { id: 'zvAds', title: 'Ads before, in and after the clock', ads: { slots: '0,20,-1' } },
  { id: 'zvAdBefore', title: 'An ad before the clock', ads: { slots: '0' } },
  { id: 'zvAdWrapped', title: 'An ad that another server sells', ads: { slots: '0', tagName: 'wrapped' } },
  { id: 'zvAdEndless', title: 'An ad that is always elsewhere', ads: { slots: '0', tagName: 'endless' } },
  { id: 'zvAdMinute', title: 'An ad of a minute that tells how it was seen', ads: { slots: '0', tagName: 'minute' } },
  { id: 'zvAdNone', title: 'No ad today', ads: { slots: '0', tagName: 'empty' } },
  { id: 'zvAdBroken', title: 'An ad that cannot be read', ads: { slots: '0', tagName: 'broken' } },
  { id: 'zvAdNoFile', title: 'An ad without its file', ads: { slots: '0', tagName: 'nofile' } },
  { id: 'zvAdLarge', title: 'A large picture before the clock', ads: { slots: '0', tagName: 'largeoverlay' } },
  { id: 'zvAdOver', title: 'A picture over the clock', ads: { slots: '0', tagName: 'overlay' } },
  { id: 'zvAdOwn', title: 'An ad that is a video with ads of its own', ads: { slots: '0', tagName: 'ownvideo' } },
];

/** Returns the player arguments for the ads of a sample. */
export function describeAds(adOrigin: string, { getArgs, slots, tagName }: AdOptions): Record<string, string | number> {
  const args = Object.entries(getArgs?.(adOrigin) ?? {});
  return {
    ad_module: 1,
    ad_preroll: slots.split(',').includes('0') ? 1 : 0,
    tpwl: 1,
    instream: 1,
    ad_slots: slots,
    ad_tag: `${adOrigin}/ads/tag${tagName ? `?name=${tagName}` : ''}`,
    // Ads and schedules that come with the video are copies of what an ad server has sent.
    ...Object.fromEntries(args.map(([name, value]) => [name, /^</.test(`${value}`) ? writeAdXml(`${value}`) : value])),
  };
}
