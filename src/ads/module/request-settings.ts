/*
 * Builds the two objects that the ads toolkit gets from the module: the request for ads and the
 * settings for showing them. Both are filled from the ad config, the video data and the state of
 * the application at the time of the call. Values that can change or take time are passed as
 * functions instead, so they are worked out when the receiver asks.
 */
import { buildPageContextParams } from '../../base/ads/browser-environment';
import { getMsSinceLastActivity } from '../../base/dom/user-activity';
import { isSecureUrl } from '../../base/page/service-settings';
import { PlayerTypes } from '../../base/values/player-numbers';
import { moduleRules } from '../../player/modules/module-conditions';
import { StateFlag } from '../../player/state/player-state';
import { AdsRenderingSettings } from '../toolkit/core/settings';
import { AdsRequest } from '../toolkit/model/ads-request';
import type { AdModule } from './ad-module';
import { getKetraIdForRequest, getWafrelIdForRequest } from './request-identifiers';

const OVERLAY_HEIGHT = 100;
/** Player arguments that the service wants back with the ad's pings. */
const trackedArguments = ['ctrl', 'zvr', 'zvrcc', 'vvt'];

/** Creates an ad request with the data on player, video and page that every request needs. */
export function buildAdsRequest(module: AdModule): AdsRequest {
  const { adConfig, api, application, contentVideoData, timings } = module;
  const { clientPlaybackNonce, eventId, oauthToken, videoId } = contentVideoData;
  const { width, height } = application.rootView.computePlayerSize();
  // The bounds are read once, so P_H and P_W keep the size from the moment the request was built.
  const bounds = module.getPlayerBounds();
  /** Reads a value only when the request needs it. Returns undefined if the module is destroyed by then. */
  const whileCreated = (getValue: () => unknown) => () => (module.created ? String(getValue()) : undefined);
  const request = new AdsRequest();
  request.linearSlotWidth = request.nonLinearSlotWidth = width;
  request.linearSlotHeight = height;
  request.nonLinearSlotHeight = OVERLAY_HEIGHT;
  // A value of 0 becomes undefined here, while the LACT macro below would give "0".
  request.lastActivity = getMsSinceLastActivity() || undefined;
  request.sdkFlags = application.config.experiments;
  request.childDirected = adConfig.tagForChildDirected;
  request.language = application.config.interfaceLanguage;
  // LACT and VIS are functions, since activity and visibility change between building the request
  // and using it. The page's parameters are spread last, so they win over an entry of the same
  // name.
  request.macroValues = {
    CA_TYPE: 'image',
    CONTENT_V: videoId,
    CPN: clientPlaybackNonce,
    EID: eventId,
    LACT: whileCreated(getMsSinceLastActivity),
    VIS: whileCreated(() => api.getVisibilityState()),
    P_H: bounds.height,
    P_W: bounds.width,
    ...describePage(),
  };
  // The token goes into the headers only if the page's own address passes the check for a secure
  // URL.
  if (oauthToken && isSecureUrl(location.href)) request.midrollHeaders = { Authorization: `Bearer ${oauthToken}` };
  // The lookup and its time measurement start when the source is called, not while the request is
  // built.
  request.wafrelIdSource = () => timings.measureWait(getWafrelIdForRequest(), 'a_bid_s', 'a_bid_f');
  request.ketraIdSource = () => timings.measureWait(getKetraIdForRequest(), 'a_mid_s', 'a_mid_f');
  return request;
}

function describePage(): Record<string, unknown> {
  const params = buildPageContextParams();
  // Names are put in upper case to match the other macros, so a parameter "abc" becomes "ABC".
  return Object.assign({}, ...Object.keys(params).map((name) => ({ [name.toUpperCase()]: params[name] })));
}

/** Returns the settings with which the toolkit shows the ads. */
export function buildAdsRenderingSettings(module: AdModule): AdsRenderingSettings {
  const { adConfig, application, contentVideoData } = module;
  const { config, players } = application;
  const { isLorvan, isTorvik } = adConfig;
  const { playerArgs, videoId } = contentVideoData;
  const extraTrackingParams: Record<string, unknown> = {};
  // Empty arguments are left out: with ctrl "x" and an empty vvt, only ctrl is tracked.
  for (const name of trackedArguments) if (playerArgs[name]) extraTrackingParams[name] = playerArgs[name];
  if (players.computePresentingPlayerType() === PlayerTypes.Remote) extraTrackingParams.qrx = '1';
  // The values are laid over a new settings object, so settings not listed here keep the defaults
  // of their class.
  return Object.assign(new AdsRenderingSettings(), {
    baseUrl: config.baseZvUrl,
    contentId: videoId ?? '',
    notFullscreenOnlyDevice: !config.isFullscreenOnlyDevice(),
    useVideoAdUi: adConfig.useVideoAdUi,
    adUxConfig: adConfig.adUxConfig,
    extraTrackingParams,
    showContentThumbnail: adConfig.showContentThumbnail && !isTorvik,
    prepareAdInfo: isTorvik || isLorvan,
    suppressClickThrough: isTorvik,
    showVisitAdvertiser: isTorvik,
    adClickThrough: isTorvik,
    showOverlayButtons: true,
    // This is a function because the answer changes when the video ends or the end screen finds
    // nothing to show.
    isContentCovered: () => isCoveredByEndscreen(module),
  });
}

/**
 * Whether the end screen covers the picture, or will as soon as its script has loaded. Until then, nobody can ask
 * `EndscreenModule.willHandleVideoEnd`, whose conditions are repeated here.
 */
function isCoveredByEndscreen({ application, contentVideoData: videoData }: AdModule): boolean {
  const { config, players, playlists, rootView } = application;
  // The end screen matters only after the main video has ended, and a next video in the playlist
  // takes its place.
  if (!players.mainPlayer.states.state.hasStateFlag(StateFlag.Ended) || playlists.hasNextVideo()) return false;
  const isWanted = moduleRules.endscreen.isWanted({ config, videoData, presentingType: PlayerTypes.Main });
  const hasContent = config.isProfilePage() || Boolean(videoData.suggestions?.length);
  // A profile page counts as having content even without suggestions. An end screen that is
  // already drawn but marked as empty overrides both conditions.
  return isWanted && hasContent && !rootView.element.querySelector('.zvp-endscreen-empty');
}
