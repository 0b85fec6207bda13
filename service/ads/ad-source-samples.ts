/*
 * Describes samples that get their ads through player arguments: a forced address, a finished
 * answer, prefetch settings or a whole schedule. `describeAds` calls `getArgs` with the ad
 * server's origin and merges the result over the ordinary ad arguments. Values that begin with `<`
 * also pass through `writeAdXml`. Since `getArgs` runs later, it can use `fades`, which is set
 * only after the list.
 */
import type { SampleExtras } from '../catalogue';
import { writeAd } from './ad-server';

/** Samples whose ads don't come from the video's ad tag, or are fetched or shown at unusual times. */
export const adSourceSamples: ({ id: string; title: string } & SampleExtras)[] = [
  {
    id: 'zvAdForced',
    title: 'An ad that somebody tries out',
    ads: {
      slots: '0',
      // `vpos=midroll` makes `findAd` choose the rails ad of 8 seconds, which differs from the tea
      // ad that a tag without a position gets.
      getArgs: (origin) => ({
        forced_ad: 1,
        force_ad_type: 'instream',
        force_ad_url: `${origin}/ads/tag?vpos=midroll`,
      }),
    },
  },
  {
    id: 'zvAdGiven',
    title: 'An ad that comes with the video',
    ads: { slots: '0', getArgs: (origin) => ({ server_prefetched_vast: writeAd(origin) }) },
  },
  {
    id: 'zvAdsAhead',
    title: 'Ads that are fetched ahead, with 20 seconds between them',
    ads: { slots: '10,20,45', getArgs: () => ({ midroll_prefetch_size: 2, midroll_freqcap: 20 }) },
  },
  {
    id: 'zvAdFades',
    title: 'A clock that fades out before its ads',
    ads: { slots: '10,30', getArgs: () => fades },
  },
  {
    id: 'zvAdSchedule',
    title: 'A clock with an ad schedule',
    // With these flags the player requests the ads of a break before it is due.
    flags: [
      'sdk_ad_prefetch_time_seconds=4',
      'enable_prefetch_for_postrolls=true',
      'enable_midroll_notify=true',
      'midroll_notify_time_seconds=5',
    ].join('&'),
    ads: { slots: '0', getArgs: (origin) => ({ vmap: writeSchedule(origin), ...fades }) },
  },
  {
    id: 'zvAdServers',
    title: 'A clock with ads of four ad servers, each asked in its own way',
    ads: { slots: '0', getArgs: (origin) => ({ vmap: writeServerSchedule(origin) }) },
  },
];

/** The video fades out before its ads, and in after them. Times are in milliseconds. */
const fades = {
  apply_fade_on_midrolls: 1,
  fade_out_start_milliseconds: -2000,
  fade_out_duration_milliseconds: 2000,
  fade_in_start_milliseconds: -2000,
  fade_in_duration_milliseconds: 2000,
};

/**
 * These paths lie outside `/ads/`, so `AdServer` treats each as an ad tag. As written they have
 * neither `name` nor `vpos`, which leads to the tea ad.
 */
function writeServerSchedule(origin: string): string {
  // The times are keys, so each can occur only once. None looks like an array index, so
  // `Object.entries` keeps this order.
  const tags = {
    start: 'sitead/ads?client=ca-clock&ad_type=video_image',
    '00:00:15': 'ad/clock;sz=640x360;dc_output=vast',
    '00:00:35': 'ad/g/1?nw=10613',
    end: 'wospad/ads?iu=/7/clock&output=vast&impl=s',
  };
  const breaks = Object.entries(tags).map(
    ([timeOffset, tag]) => `<vmap:AdBreak timeOffset="${timeOffset}" breakType="linear"><vmap:AdSource>
<vmap:AdTagURI templateType="vast3"><![CDATA[${origin}/${tag}]]></vmap:AdTagURI></vmap:AdSource></vmap:AdBreak>`,
  );
  return `<vmap:VMAP xmlns:vmap="http://www.iab.net/videosuite/vmap" version="1.0">${breaks.join('')}</vmap:VMAP>`;
}

/** Writes an ad schedule. Its second break repeats: an extension lists its times. */
function writeSchedule(origin: string): string {
  // The break brings its own answer, a wrapper without an ad, and the player follows the address
  // in it to get the real one.
  const writeBreak = (timeOffset: string, tag: string, extensions = '') => `
  <vmap:AdBreak timeOffset="${timeOffset}" breakType="linear">
    <vmap:AdSource><vmap:VASTAdData><VAST version="3.0"><Ad id="scheduled"><Wrapper>
      <AdSystem>Local schedule</AdSystem>
      <VASTAdTagURI><![CDATA[${origin}/ads/tag?${tag}]]></VASTAdTagURI>
    </Wrapper></Ad></VAST></vmap:VASTAdData></vmap:AdSource>${extensions}
  </vmap:AdBreak>`;
  const times = ['00:00:20', 'end'].map((time) => `<zv:BreakTime timeOffset="${time}"/>`).join('');
  // The `zv` prefix must be declared here because the `BreakTime` elements use it. `#1` is a
  // position, not a time; the times come from the extension: second 20 and the end. If `[VEXAPOS]`
  // stays unfilled, `findAd` falls back to the tea ad.
  return `<vmap:VMAP xmlns:vmap="http://www.iab.net/videosuite/vmap" xmlns:zv="http://zuvio.com/vmap" version="1.0">
  ${writeBreak('start', 'vpos=preroll')}
  ${writeBreak(
    '#1',
    'vpos=[VEXAPOS]&index=[INDEX]',
    `<vmap:Extensions><vmap:Extension type="ZVBreakTime">${times}</vmap:Extension></vmap:Extensions>`,
  )}
</vmap:VMAP>`;
}
