/*
 * Puts the toolkit together for pages that embed it directly. Merely importing the module has
 * effects: it enters the managers for `flash_vpaid` and waterfall ads into shared tables and
 * exports the activity bridge, so it has to be loaded before such ads are handled. A page then
 * creates a display, which is also made known to the activity monitors, and a loader, whose
 * requests are synchronised with the page's ad library.
 */
import { adsSdkSettings } from '../core/settings';
import { AdDisplayContainer } from '../display/ad-display-container';
import type { PlainPlayerApi } from '../display/chromeless-ad-player';
import { StandaloneDisplay, type StandaloneParts } from '../display/standalone-display';
import { adsManagers, createAdsManager, managerCombinations } from '../managers/create-ads-manager';
import { VmapAdsManager } from '../managers/schedules/vmap-ads-manager';
import { createPageSurroundings, PlayerAdsLoader } from '../requests/ads-loader';
import { exportActivityBridge } from '../tracking/activity-bridge';
import { getActivityMonitor } from '../tracking/activity-monitor';
import { getDirectActivityMonitor } from '../tracking/direct-monitor';
import { startLatencyLogging } from '../tracking/latency-start';
import { AdVideoElement } from './ad-video-element';
import { SdkBridgeFrame } from './bridge-frame';
import { FlashVpaidAdsManager, SwfVpaidAdsManager } from './flash-vpaid-managers';
import { syncPublisherTag } from './publisher-tag-sync';
import { RemoteVideoProxy } from './remote-video-proxy';
import { VideoDisplay } from './video-display';
import { createWaterfallAdsManager } from './waterfall-ads-manager';

/**
 * The display receives these factories as an argument, and so needs no import of the concrete
 * classes.
 */
const parts: StandaloneParts = {
  createVideoDisplay: (container) => new VideoDisplay(container),
  createVideoPlayer: (element) => new AdVideoElement(element),
  createRemoteProxy: (element) => new RemoteVideoProxy(element),
  createBridge: (container, display, owner) => new SdkBridgeFrame(container, display, owner),
};

const HOST_DELEGATED = 2;
/** By this id, the toolkit tells the measurement in which element its ads show. */
const DISPLAY_ID = 'display';

// The mode is read whenever a manager is created, not at import, so a setting changed later still
// applies to the ads that follow.
adsManagers.flash_vpaid = (ads) =>
  adsSdkSettings.vpaidMode === HOST_DELEGATED ? new FlashVpaidAdsManager(ads) : new SwfVpaidAdsManager(ads);

// The function returns the given manager unchanged if the ad has no replacements left, so plain
// ads gain no extra layer.
managerCombinations.waterfall = createWaterfallAdsManager;

exportActivityBridge();

/** Creates the place for ads in a page. If the page uses the service's player, `playerApi` is its API. */
export function createStandaloneDisplay(
  container: HTMLElement,
  clickElement: HTMLElement | null = null,
  playerApi?: PlainPlayerApi,
): AdDisplayContainer {
  // Both monitors must use the same id: one maps it to the container, the other names it as the
  // place of the ads. A later display takes over the entry.
  getDirectActivityMonitor().adElements.set(DISPLAY_ID, container);
  getActivityMonitor().osdId = DISPLAY_ID;
  return new AdDisplayContainer(
    container,
    clickElement,
    playerApi,
    () => '',
    (box, player) => new StandaloneDisplay(box, player, parts),
  );
}

/** Creates the loader of ads, for pages that use the toolkit without the player's ads module. */
export function createStandaloneLoader(container: HTMLElement): PlayerAdsLoader {
  startLatencyLogging();
  // Created once per loader, so that the sync below works with the same companion manager that the
  // loader is given.
  const surroundings = createPageSurroundings();
  const { companionManager } = surroundings;
  // `startPublisherTagSync` comes after the spread, so it takes precedence over an entry of that
  // name in the surroundings.
  return new PlayerAdsLoader(
    { createAdsManager, createScheduleManager: (schedule, loader) => new VmapAdsManager(schedule, loader) },
    container,
    { ...surroundings, startPublisherTagSync: (request) => syncPublisherTag(companionManager, request) },
  );
}
