/*
 * Turns a break and its request type into the URL of one ad request. Two groups of parameters
 * describe the request and the viewer, and the bits of the request type add groups for the slots
 * to fill. The configured break positions matter twice: they decide whether the video counts as
 * long, and they number the midrolls. Each group becomes a query string of its own, and semicolons
 * separate the groups.
 */
import { buildQueryString, type QueryValues } from '../../../base/net/query-strings';
import { rondelHost } from '../../../base/page/ad-server-settings';
import { getPageGlobal } from '../../../base/page/page-globals';
import { isDravonDevice, isIos, isPlayStation3, isWiiU, isWindowsPhone } from '../../../base/page/user-agent';
import type { PlayerConfig } from '../../../videodata/player-config';
import { AdBreakKind, type AdBreakPosition } from '../../ad-break-position';
import type { AdConfig } from '../ad-config';
import type { AdModule } from '../ad-module';
import { getAdBreakPositions } from '../breaks/ad-slots';
import { AdRequestType } from './ad-request-type';

const NETWORK = '10613';

/** Checks the brand or model of the TV, which the TV's page provides. */
const isTvNamed = (name: 'brand' | 'model', ...values: string[]) =>
  values.includes(String(getPageGlobal(`environment.${name}`)).toLowerCase());

/** Names by which the Rondel server knows the player's environment. The first entry whose test passes counts. */
const environments: readonly (readonly [name: string, test: (config: PlayerConfig) => boolean])[] = [
  ['html5_embed', (config) => config.isEmbeddedPage()],
  ['html5_ios', isIos],
  ['html5_dravon', isDravonDevice],
  ['html5_wp', isWindowsPhone],
  ['html5_ps3', isPlayStation3],
  ['roku', (config) => config.isTvClient() && isTvNamed('brand', 'roku', 'bskyb')],
  ['wii', (config) => config.isTvClient() && isTvNamed('model', 'wiiu')],
  ['html5_tv_lorvan', (config) => config.isTvClient()],
  ['html5_wii', isWiiU],
  ['html5_desktop', () => true],
];

const breakNames: Readonly<Record<number, string>> = {
  [AdBreakKind.Preroll]: 'preroll',
  [AdBreakKind.Midroll]: 'midroll',
  [AdBreakKind.Postroll]: 'postroll',
};

/** Describes a slot on the page beside the player. */
const makePageSlot = (slid: string, height: number): QueryValues => ({
  slid,
  w: '300',
  h: String(height),
  ptgt: 's',
  slau: 'display',
  flag: '+cmpn',
});

/** Builds a URL with groups of parameters: for the request, for video and viewer, and for each slot to fill. */
export function buildRondelRequest(module: AdModule, position: AdBreakPosition, requestType: number): string {
  const { adConfig, application, contentVideoData } = module;
  const { adAge, adLanguage, contentVideoId, dbp, gender, tpasPartnerId, tpasVideoId } = adConfig;
  const isPreroll = position.kind === AdBreakKind.Preroll;
  const positions = getAdBreakPositions(adConfig.adSlots);
  // The current position joins the configured ones, so a request for a midroll or postroll counts
  // as long even if adSlots lists neither.
  const isLong = [...positions, position].some(
    ({ kind }) => kind === AdBreakKind.Midroll || kind === AdBreakKind.Postroll,
  );
  const videoLength = String(contentVideoData.lengthSeconds);
  // The last entry passes for any config, so a match is certain. Order matters: an embedded page
  // on iOS is reported as html5_embed, because that test comes first.
  const environment = environments.find(([, test]) => test(application.config))![0];
  // These two groups are part of every request. An age that is not a number becomes undefined, so
  // that the text "NaN" is not passed on.
  const groups: QueryValues[] = [
    {
      nw: NETWORK,
      asnw: tpasPartnerId,
      ssnw: tpasPartnerId,
      caid: tpasVideoId,
      vdur: videoLength,
      csid: `zuvio_watch_${environment}`,
      resp: 'vast2',
      metr: '121',
      prof: `${NETWORK}:${isLong ? 'zuvio_html5_w_midroll' : `${NETWORK}_zuvio_html5_2014`}`,
      crtp: 'zuvio',
      flag: isPreroll ? '+slcb+qtcb+amcb+exvt+emcr' : '+slcb+qtcb+amcb+emcr',
    },
    {
      _fw_d_001: Number.isNaN(adAge) ? undefined : String(adAge),
      _fw_d_002: gender,
      [`_fwu:${NETWORK}:lang`]: adLanguage,
      _fw_dbp: dbp,
      _fw_distributorvideoassetid: contentVideoId,
      _fw_zv_type: isLong ? 'long' : 'short',
    },
  ];
  // The bits are tested one by one because types can be combined. Without a zenicastModule, type 5
  // (Instream and Overlay) adds two groups here and two below, which makes six in all.
  if (requestType & AdRequestType.Instream && !contentVideoData.zenicastModule) {
    groups.push(makeVideoSlot(adConfig, position, positions, videoLength), makePageSlot('page_display1', 60));
  }
  if (requestType & AdRequestType.Overlay) {
    // An overlay for a preroll asks for the fixed position 10 instead of the break's own offset.
    const tpos = isPreroll ? '10' : getTimePosition(position, videoLength);
    groups.push({ slid: 'overlay', ptgt: 'a', slau: 'overlay', tpos }, makePageSlot('page_display2', 250));
  }
  if (requestType & AdRequestType.Companion) groups.push(makePageSlot('dis', 250));
  // The URL has no scheme, so it takes that of the page.
  return `//${rondelHost}/ad/g/1?${groups.map(buildQueryString).join(';')}`;
}

function makeVideoSlot(
  { instream, paxon }: AdConfig,
  position: AdBreakPosition,
  positions: readonly AdBreakPosition[],
  videoLength: string,
): QueryValues {
  const name = breakNames[position.kind];
  // The comparison is strict, so the break does not count itself. A missing offset counts as 0 on
  // both sides.
  const isEarlierMidroll = ({ kind, offset = 0 }: AdBreakPosition) =>
    kind === AdBreakKind.Midroll && offset < (position.offset ?? 0);
  // Midrolls are numbered from 1: with midrolls at 60 and 120 seconds, the one at 120 has one
  // before it and becomes "midroll2". Other kinds get no number.
  const index = position.kind === AdBreakKind.Midroll ? positions.filter(isEarlierMidroll).length + 1 : '';
  // If both kinds of ads are allowed, or neither, the slot stays unrestricted. Otherwise the
  // suffix limits it to the one kind that is set.
  const restriction = paxon === instream ? '' : paxon ? ';linear-skippable' : ';video';
  return {
    slid: `${name}${index}`,
    ptgt: 'a',
    slau: `${name}${restriction}`,
    tpos: getTimePosition(position, videoLength),
  };
}

/**
 * A postroll is placed at the length of the video, so a video of 100 seconds gives "100". Other
 * kinds use their own offset in seconds.
 */
const getTimePosition = (position: AdBreakPosition, videoLength: string) =>
  position.kind === AdBreakKind.Postroll ? videoLength : String(position.getAdBreakOffset());
