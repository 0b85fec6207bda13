import type { Disposable } from '../../base/events/disposable';
import { getConfigValueOrUndefined } from '../../base/page/config-registry';
import { isStellinPs4Vr, isStellinVr } from '../../base/page/user-agent';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerConfig } from '../../videodata/player-config';
import type { VideoData } from '../../videodata/video-data';
import type { PlayerModuleApi } from '../api/module-api';
import type { PlayerType } from '../video/player-context';
import { startsWithCaptions } from './captions-policy';
import { InterestWait } from './interest-wait';
import type { ModuleKey, ModuleSlots } from './module-types';
import { VideoEndWait } from './video-end-wait';

/** The facts that decide whether a module is wanted. */
export interface ModuleSituation {
  readonly config: PlayerConfig;
  /** The video of the player that is shown at the moment. */
  readonly videoData: VideoData;
  readonly presentingType: PlayerType;
}

export interface ModuleRule<Module> {
  isWanted(situation: ModuleSituation): boolean;
  /**
   * Whether the module may load after the first picture. Without this method, it may. Only called for
   * `deferrableModules`.
   */
  canWait?(api: PlayerModuleApi): boolean;
  /**
   * Calls back at the moment when the module has to load. Without this method, the module loads right after the first
   * picture.
   */
  occasion?(api: PlayerModuleApi, callback: () => void): Disposable;
  /** Starts the module, right after it was created. */
  start?(module: Module, raiseApiChange: () => void): void;
  /** When a module that is kept for the next video is started again for that video. By default never. */
  startsAgain?: 'always' | 'when wanted';
  /** Pauses the module when its video ends. Only for modules that are kept for the next video. */
  pause?(module: Module): void;
}

/** The ad module has no rule: only the main video decides about it, even if another player is shown. */
export type RuledModuleKey = Exclude<ModuleKey, 'ad'>;

type ModuleRules = { readonly [K in RuledModuleKey]: ModuleRule<NonNullable<ModuleSlots[K]>> };

export const moduleRules: ModuleRules = {
  ux: {
    isWanted: ({ config }) => !config.isLiveTvWebClient(),
    start: (module) => module.init(),
  },
  menus: {
    isWanted: ({ config }) => !config.isLiveTvWebClient(),
    start: (module) => module.init(),
  },
  captions: {
    isWanted: ({ config, videoData }) => config.playerStyle !== 'lrn3' && hasCaptions(videoData),
    canWait: canCaptionsWait,
    occasion: (api, callback) => new InterestWait(api, callback, getCaptionInterests()),
    start(module, raiseApiChange) {
      if (module.shouldLoadOnCreate()) module.load();
      raiseApiChange();
    },
  },
  endscreen: {
    isWanted: isEndscreenAutoplayEligible,
    occasion: (api, callback) => new VideoEndWait(api, callback),
    start: (module) => module.awaitVideoEnd(),
  },
  webgl: {
    isWanted: isWebglWanted,
    start: (module) => module.load(),
    startsAgain: 'when wanted',
    pause(module) {
      if (module.loaded) module.unload();
    },
  },
  zpc: { isWanted: ({ videoData }) => videoData.hasPlayerArg('zpc_module') },
  zpc_clickwrap: { isWanted: ({ videoData }) => videoData.hasPlayerArg('zpc_clickwrap_module') },
  zenicast: { isWanted: ({ videoData }) => videoData.zenicastModule },
  annotations_module: {
    isWanted: areAnnotationsWanted,
    start(module, raiseApiChange) {
      for (const event of ['loaded', 'unloaded', 'destroyed']) module.subscribe(event, raiseApiChange);
      raiseApiChange();
    },
  },
  creatorendscreen: {
    isWanted: ({ config, videoData }) =>
      config.controlsMode !== '3' &&
      (config.playerStyle === 'creator-endscreen-editor' || hasCreatorEndscreen(videoData)),
    start: (_module, raiseApiChange) => raiseApiChange(),
  },
  vesko: { isWanted: ({ videoData }) => videoData.hasPlayerArg('vesko_module') },
  remote: {
    isWanted: ({ config }) => config.castEnabled,
    occasion: (api, callback) => new InterestWait(api, callback, ['remote', 'onQrxReceiversChange']),
    start(module, raiseApiChange) {
      module.create();
      raiseApiChange();
    },
  },
  nubrel: {
    isWanted: ({ config }) => config.isLiveTvWebClient(),
    start: (module) => module.init(),
  },
  miniplayer: {
    isWanted: ({ config }) => config.useMiniplayerUi,
    start: (module) => module.init(),
  },
  zvo: {
    isWanted: ({ videoData }) => videoData.requiredModules.includes('zvo'),
    start: (module) => module.init(),
    startsAgain: 'always',
  },
  visualizer: {
    isWanted: isVisualizerEligible,
    start: (module) => module.activate(),
    startsAgain: 'when wanted',
    pause(module) {
      if (module.isActive()) module.deactivate();
    },
  },
};

/** The modules that a video may ask for, in the order in which they are created. */
export const videoModules: readonly RuledModuleKey[] = [
  'captions',
  'endscreen',
  'webgl',
  'zpc',
  'zpc_clickwrap',
  'zenicast',
  'annotations_module',
  'creatorendscreen',
  'vesko',
  'remote',
  'nubrel',
  'miniplayer',
  'zvo',
  'visualizer',
];

/** Modules that show nothing at the start of a video, and so can load after its first picture. */
export const deferrableModules: readonly RuledModuleKey[] = [
  'captions',
  'endscreen',
  'annotations_module',
  'creatorendscreen',
  'remote',
];

function hasCaptions({ timedTextUrl, captionTracks, isLivePlayback, manifest }: VideoData): boolean {
  if (timedTextUrl || captionTracks.length) return true;
  return isLivePlayback && !!manifest && (!!manifest.streams.en || manifest.hasCaptionStreams());
}

/**
 * Whether the captions module may load after the first picture. Returns false if the browser's own controls list the
 * captions, and on a TV, where no pointer movement would load the module later.
 */
function canCaptionsWait(api: PlayerModuleApi): boolean {
  const { config } = api.application;
  const isTelevision = config.isTvClient() || config.isLiveTvClient() || config.isLivingRoomPage();
  return config.controlsMode !== '3' && !isTelevision && !doCaptionsStart(api);
}

export function doCaptionsStart(api: PlayerModuleApi): boolean {
  const { config, players } = api.application;
  const videoData = players.getVideoData();
  return startsWithCaptions(config, videoData, api.getAudioTrack() ?? videoData.getAudioTrack());
}

/**
 * Returns the names of events and options by which host pages show that they need captions. Leaves out
 * "captionschanged" and "onApiChange" in a widget's frame, because they always have a listener there.
 */
function getCaptionInterests(): string[] {
  const names = ['captions', 'onCaptionsTrackListChanged'];
  return getConfigValueOrUndefined('ENABLE_JS_API') ? names : [...names, 'captionschanged', 'onApiChange'];
}

/** Whether the service's response contains an end screen made by the video's creator, or the address of one. */
function hasCreatorEndscreen(videoData: VideoData): boolean {
  const isHeld = !videoData.suppressCreatorEndscreen && videoData.playerResponse?.endscreen?.endscreenRenderer;
  return Boolean(isHeld || videoData.getEndscreenUrl());
}

function isEndscreenAutoplayEligible({ config, videoData, presentingType }: ModuleSituation): boolean {
  if (config.isLivingRoomPage() || config.isHouseBrandPlayer) return false;
  if (!config.showRelatedVideos && !config.onProfilePage) return false;
  if (presentingType === PlayerTypes.Ad) return false;
  return mayAutoplayNext(videoData, config);
}

/** Whether the next video may start by itself after this one. After a live video, this is only so in an experiment. */
export function mayAutoplayNext(videoData: VideoData, { experiments }: PlayerConfig): boolean {
  if (!videoData.isLivePlayback) return true;
  return (
    experiments.isEnabled('allow_live_autoplay') &&
    (!videoData.isLiveDefaultBroadcast || experiments.isEnabled('allow_gostrel_autoplay'))
  );
}

interface ProjectionRule {
  /** Whether the video has the projection that this rule is for. Only the first rule that fits is used. */
  fits(videoData: VideoData): boolean;
  /** Each of these experiments allows WebGL even if the browser itself doesn't support spherical video. */
  flags: readonly string[];
  isAllowed?(videoData: VideoData): boolean;
}

const projectionRules: readonly ProjectionRule[] = [
  {
    fits: (videoData) => videoData.hasMeshStream(),
    flags: ['enable_mesh_stellin', 'enable_spherical_quellin', 'html5_enable_spherical'],
    isAllowed: (videoData) => videoData.sphericalEnabledByFlags || isStellinPs4Vr() || isStellinVr(),
  },
  {
    fits: (videoData) => videoData.hasEquirectangularStream(),
    flags: ['enable_spherical_quellin', 'html5_enable_spherical'],
    isAllowed: (videoData) => videoData.sphericalEnabledByFlags || isStellinPs4Vr(),
  },
  {
    fits: (videoData) => videoData.hasEquirectangular3dStream(),
    flags: ['html5_enable_spherical3d'],
    isAllowed: isStellinPs4Vr,
  },
  { fits: (videoData) => videoData.hasLeftRightStereoStream(), flags: ['html5_enable_anaglyph3d'] },
];

/** Experiments that use WebGL even for flat videos. */
const effectFlags = ['enable_webgl_noop', 'enable_white_noise', 'html5_enable_unsharp', 'html5_enable_bicubicsharp'];

function isWebglWanted({ config, videoData }: ModuleSituation): boolean {
  const isAnyEnabled = (flags: readonly string[]) => flags.some((flag) => config.experiments.isEnabled(flag));
  const rule = projectionRules.find(({ fits }) => fits(videoData));
  if (!rule) return isAnyEnabled(effectFlags) && config.isSphericalSupported();
  return config.isSphericalSupported() || isAnyEnabled(rule.flags) || Boolean(rule.isAllowed?.(videoData));
}

function areAnnotationsWanted({ config, videoData }: ModuleSituation): boolean {
  if (config.controlsMode === '3') return false;
  if (!config.vastInfoCards.isEmpty()) return true;
  if (config.playerStyle === 'annotation-editor' || config.playerStyle === 'live-dashboard') return true;
  return config.experiments.isEnabled('disable_new_iv_module_create_logic')
    ? videoData.hasPlayerArg('iv3_module')
    : Boolean(videoData.invideoUrl);
}

export function isVisualizerEligible({ config, videoData }: ModuleSituation): boolean {
  return (
    videoData.isVisualizerEligible &&
    config.experiments.isEnabled('web_player_music_visualizer') &&
    config.playerStyle === 'desktop-palmir' &&
    config.isSphericalSupported()
  );
}
