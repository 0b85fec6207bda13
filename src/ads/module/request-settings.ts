import { getMsSinceLastActivity } from '../../base/dom/user-activity';
import { isSecureUrl } from '../../base/page/service-settings';
import { AdsRenderingSettings } from '../toolkit/core/settings';
import { AdsRequest } from '../toolkit/model/ads-request';
import type { AdModule } from './ad-module';

const OVERLAY_HEIGHT = 100;
/** Player arguments that the service wants back with the ad's pings. */
const trackedArguments = ['ctrl', 'zvr', 'zvrcc', 'vvt'];

/** What every request for ads tells of the player and its video. */
export function buildAdsRequest(module: AdModule): AdsRequest {
  const { adConfig, api, application, contentVideoData } = module;
  const { clientPlaybackNonce, eventId, oauthToken, videoId } = contentVideoData;
  const { width, height } = application.rootView.computePlayerSize();
  const bounds = module.getPlayerBounds();
  const request = new AdsRequest();
  request.linearSlotWidth = request.nonLinearSlotWidth = width;
  request.linearSlotHeight = height;
  request.nonLinearSlotHeight = OVERLAY_HEIGHT;
  request.lastActivity = getMsSinceLastActivity() || undefined;
  request.sdkFlags = application.config.experiments;
  request.childDirected = adConfig.tagForChildDirected;
  request.language = application.config.interfaceLanguage;
  request.macroValues = {
    CA_TYPE: 'image',
    CONTENT_V: videoId,
    CPN: clientPlaybackNonce,
    EID: eventId,
    // The request may wait.
    LACT: () => String(getMsSinceLastActivity()),
    VIS: () => String(api.getVisibilityState()),
    P_H: bounds.height,
    P_W: bounds.width,
  };
  if (oauthToken && isSecureUrl(location.href)) request.midrollHeaders = { Authorization: `Bearer ${oauthToken}` };
  return request;
}

/** How the toolkit shows the ads. */
export function buildAdsRenderingSettings({ adConfig, application, contentVideoData }: AdModule): AdsRenderingSettings {
  const { playerArgs, videoId = '' } = contentVideoData;
  const settings = new AdsRenderingSettings();
  settings.baseUrl = application.config.baseZvUrl;
  settings.contentId = videoId;
  settings.useVideoAdUi = adConfig.useVideoAdUi;
  settings.showContentThumbnail = adConfig.showContentThumbnail && !adConfig.isTorvik;
  settings.showVisitAdvertiser = adConfig.isTorvik;
  const trackingParams: Record<string, unknown> = {};
  for (const name of trackedArguments) if (playerArgs[name]) trackingParams[name] = playerArgs[name];
  settings.extraTrackingParams = trackingParams;
  return settings;
}
