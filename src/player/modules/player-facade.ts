import type { Disposable } from '../../base/events/disposable';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { MediaElement } from '../../media/element/media-element';
import type { VideoInfo } from '../../media/media-format';
import { getConstraintQuality } from '../../media/quality-constraint';
import type { PlayerConfig } from '../../videodata/player-config';
import type { PlayerModuleApi } from '../api/module-api';
import { cancelAutoplay, getPlayerChrome } from '../api/player-api';
import type { Rect } from '../app/application-context';
import type { CueRange } from '../cues/cue-range';
import type { PlayerType } from '../video/player-context';
import type { Seeking } from '../video/seeking';
import type { VideoPlayer } from '../video/video-player';
import type { PlayerRootElement } from '../view/root-element';
import type { PlayerModules } from './module-types';
import { getPresentingPlayerState, togglePlayback } from './presenting-playback';

export { cancelAutoplay, getPlayerChrome, getPresentingPlayerState, togglePlayback };

/**
 * Functions for modules and controls, in addition to the methods of their API object. Without a player type, they act
 * on the API object's player or, if it has none, on the player that is shown.
 */

export function getModuleManager(api: PlayerModuleApi): PlayerModules {
  return api.application.modules;
}

export function getPlayerConfig(api: PlayerModuleApi): PlayerConfig {
  return api.application.config;
}

export function getPlayerRootElement(api: PlayerModuleApi): PlayerRootElement {
  return api.application.rootView;
}

export function getMediaElement(api: PlayerModuleApi): MediaElement | null {
  return api.application.elements.mediaElement;
}

function getPlayer(api: PlayerModuleApi, type = api.getPlayerType()): VideoPlayer | null {
  return api.application.players.getPlayerByType(type);
}

function isOnSecondScreen(api: PlayerModuleApi): boolean {
  return api.application.players.computePresentingPlayerType() === PlayerTypes.Remote;
}

/** Returns functions that convert between the times of the media's segments and the times that the viewer sees. */
export function getTimeLines(api: PlayerModuleApi): Pick<Seeking, 'toMediaTime' | 'toPlayerTime'> {
  return api.application.players.mainPlayer.seeking;
}

// State and playback

export function endPlayerPlayback(api: PlayerModuleApi, ended?: boolean): void {
  getPlayer(api, api.getPlayerType() ?? PlayerTypes.Main)?.playback.endPlayback(ended);
}

/** Lets playback start without waiting for the module any longer. */
export function releasePlaybackHold(api: PlayerModuleApi, moduleKey: string, type?: PlayerType): void {
  getPlayer(api, type)?.loading.releasePlaybackHold(moduleKey);
}

export function isAutonavAllowed(api: PlayerModuleApi): boolean {
  return api.application.playlists.isAutonavAllowed();
}

export function isPlaylistPlayback(api: PlayerModuleApi): boolean {
  const { playlists, fullscreen, modules } = api.application;
  if (playlists.externalList && !fullscreen.isFullscreen()) return true;
  const { remote } = modules.slots;
  if (isOnSecondScreen(api) && remote?.hasNext() && remote.hasPrevious()) return true;
  return Boolean(api.getPlaylist());
}

/** Logs what the viewer did with the player. */
export function logPlayerEvent(
  api: PlayerModuleApi,
  event: string,
  params: Record<string, unknown> = {},
  onSent?: () => void,
): void {
  const { players, fullscreen } = api.application;
  const record = { ...params, event, ...(fullscreen.isFullscreen() && { fs: 1 }), ux: 1 };
  (players.presentingPlayer ?? players.mainPlayer).diagnostics.logEvent(record, onSent);
}

export function toggleFullscreen(api: PlayerModuleApi): void {
  api.application.fullscreen.toggle();
}

// Cue ranges

export function addPlayerCueRanges(api: PlayerModuleApi, ranges: CueRange[], type?: PlayerType): void {
  api.application.cueEvents.addCueRangesToPlayer(ranges, type ?? api.getPlayerType());
}

export function removePlayerCueRanges(api: PlayerModuleApi, ranges: CueRange[], type?: PlayerType): void {
  getPlayer(api, type)?.cueRanges.removeCueRangeList(ranges);
  publishRemovedRanges(api, ranges, type);
}

export function removeCueRangeNamespace(api: PlayerModuleApi, namespace: string, type?: PlayerType): void {
  const ranges = getPlayer(api, type)?.cueRanges.removeCueRangesInNamespace(namespace) ?? [];
  publishRemovedRanges(api, ranges, type);
}

/**
 * Reports to the view and the host page that ranges were removed. Does nothing for players that aren't shown, because
 * their ranges aren't either.
 */
function publishRemovedRanges(api: PlayerModuleApi, ranges: CueRange[], type = api.getPlayerType()): void {
  const { players, cueEvents } = api.application;
  const isShown = !type || type === players.computePresentingPlayerType();
  if (isShown) cueEvents.publishCueRangeEvent('cuerangesremoved', ranges);
}

// States of the modules

export function isEndscreenAutoplayActive(api: PlayerModuleApi): boolean {
  return getModuleManager(api).slots.endscreen?.isAutoplayShowing() ?? false;
}

/** Whether a module shows something when the video has ended. If so, the controls leave the picture to this module. */
export function isVideoEndHandledByModule(api: PlayerModuleApi): boolean {
  const { modules, players } = api.application;
  return Boolean(modules.slots.endscreen?.willHandleVideoEnd()) || players.getVideoData().hasPlayerArg('zpc_module');
}

export function areCardsAvailable(api: PlayerModuleApi): boolean {
  return getModuleManager(api).slots.annotations_module?.hasCards() ?? false;
}

export function isCardsDrawerOpen(api: PlayerModuleApi): boolean {
  return getModuleManager(api).slots.annotations_module?.isDrawerOpen() ?? false;
}

export function getWebglState(api: PlayerModuleApi): Record<string, unknown> {
  return getModuleManager(api).slots.webgl?.getRenderInfo() ?? {};
}

export function isVisualizerShowing(api: PlayerModuleApi): boolean {
  const visualizer = getModuleManager(api).getVisualizerModule();
  return Boolean(visualizer?.isActive() && visualizer.isVisualizerOn());
}

// Formats and quality

/** Returns the qualities of the current video, by name. */
export function getAvailableVideoQualities(api: PlayerModuleApi): Record<string, VideoInfo> {
  const qualities: Record<string, VideoInfo> = {};
  for (const info of api.application.players.presentingPlayer?.quality.getAvailableQualities() ?? []) {
    qualities[info.quality] ??= info;
  }
  return qualities;
}

export function getRequestedQualityName(api: PlayerModuleApi): string {
  const player = api.application.players.presentingPlayer;
  return player
    ? getConstraintQuality(player.quality.policy.getRequestedQualityConstraint(player.videoData))
    : 'unknown';
}

export function isMuxedFormatPlaying(api: PlayerModuleApi): boolean {
  const format = api.application.players.getVideoData().videoFormat;
  return !!format?.audio && !!format.video && format.mimeType !== 'application/x-mpegURL';
}

export function hasStreamingFormats(api: PlayerModuleApi): boolean {
  const { adaptiveFormats, hlsFormats, dashManifestUrl } = api.application.players.getVideoData();
  return Boolean(adaptiveFormats || hlsFormats || dashManifestUrl);
}

// Layout

/** Returns the part of the player that annotations and end screens may cover. */
export function getPlayerContentBounds(api: PlayerModuleApi, force?: boolean): Rect {
  const { rootView } = api.application;
  return getPlayerChrome(api)?.getVideoAreaRect(force) ?? { left: 0, top: 0, ...rootView.computePlayerSize() };
}

// Visual elements: parts of the player for which the host page logs when the viewer sees or clicks them

/**
 * Registers an element, so that the host page can log when the viewer sees or clicks it. `type` is the service's number
 * for this kind of element.
 */
export function registerVisualElement(api: PlayerModuleApi, element: Element, owner: Disposable, type: number): void {
  const { config, visualElements } = api.application;
  if (config.interactionLoggingEnabled) visualElements.registerVisualElement(element, owner, type);
}

export function setVisualElementShown(api: PlayerModuleApi, element: Element, shown: boolean): void {
  api.application.visualElements.setVisualElementShown(element, shown);
}

export function logVisualElementClick(api: PlayerModuleApi, element: Element): void {
  api.application.visualElements.click(element);
}
