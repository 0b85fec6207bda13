/*
 * Connects the ads toolkit to the player. The constructor writes the shared settings; startSession
 * builds the display container and the loader on its first call and afterwards only draws a new
 * session id. The container receives the ad player's functions and a way to ask for error texts,
 * the loader the functions that create ad managers.
 */
import { Disposable } from '../../base/events/disposable';
import { isLoggedIn } from '../../base/page/config-registry';
import { isStellinRuntime } from '../../base/page/user-agent';
import { PlayerTypes } from '../../base/values/player-numbers';
import { AdPlayerApi } from '../../player/api/ad-api';
import type { PlayerStateChange } from '../../player/state/player-state';
import { adsSdkSession, drawRandomId } from '../toolkit/core/session';
import { adsSdkSettings } from '../toolkit/core/settings';
import { AdDisplayContainer } from '../toolkit/display/ad-display-container';
import { createAdsManager } from '../toolkit/managers/create-ads-manager';
import { VmapAdsManager } from '../toolkit/managers/schedules/vmap-ads-manager';
import type { CuePointSchedule } from '../toolkit/model/ad-break-schedule';
import { type AdsLoader, PlayerAdsLoader } from '../toolkit/requests/ads-loader';
import type { AdModule } from './ad-module';
import { AdPlayerErrors } from './ad-player-errors';

/** Sets up the ads toolkit for the player. All videos share one loader and one container for ads. */
export class AdToolkit extends Disposable {
  /**
   * Unset until the first startSession, as is the loader, so neither may be used before it.
   */
  displayContainer!: AdDisplayContainer;
  adsLoader!: PlayerAdsLoader;
  readonly errors = new AdPlayerErrors(this.module.application);

  constructor(private readonly module: AdModule) {
    super();
    const { config } = module.application;
    // At 0 or below, the spread further down adds no key, and the limit already in the settings
    // stays.
    const wrapperLevels = config.experiments.getNumber('sdk_wrapper_levels_allowed');
    // Set before the toolkit's parts are created, because these read the settings at once.
    Object.assign(adsSdkSettings, {
      embeddedInPlayer: true,
      servicePlayerMode: true,
      activityMonitorEnabled: false,
      capabilityBit8: false,
      vpaidMode: 0,
      signedIn: isLoggedIn(),
      hideReferrerForVendorPings: !isStellinRuntime(),
      ...(wrapperLevels > 0 && { maxWrapperLevels: wrapperLevels }),
      ...(module.isVantorWatchPlayer() && { pageRendersCompanions: true }),
    });
  }

  /** Prepares the toolkit for the next video. */
  startSession(): void {
    // The loader's existence marks a toolkit that is already built. Building again would add a
    // second subscription and a second container.
    if (this.adsLoader) adsSdkSession.secondSessionId = drawRandomId();
    else this.createToolkit();
  }

  private createToolkit(): void {
    const { adConfig, adsContainer, application } = this.module;
    const { adContainer } = adsContainer;
    const { errors } = this;
    this.module.subscribe('presentingplayerstatechange', (change: PlayerStateChange) =>
      errors.recordAdPlayerError(change),
    );
    const adApi = this.registerDisposable(new AdPlayerApi(application, PlayerTypes.Ad));
    // The choice of click element is made only here, so the value of useVideoAdUi at the first
    // session holds for later videos too.
    this.displayContainer = new AdDisplayContainer(
      adContainer,
      adConfig.useVideoAdUi ? null : adsContainer.getClickTrackingElement(),
      {
        ...adApi.getPlayerApiObject(),
        // These two follow the spread and so win over functions of the same name. They ask the
        // module at each call, which gives the toolkit the current state.
        isAdStateEcho: (state: number) => this.module.isAdStateEcho(state),
        isPausedByViewer: () => this.module.isPaused,
      },
      (isDetailed) => errors.getAdVideoErrorText(isDetailed),
    );
    this.addDisposeCallback(() => this.displayContainer.destroy());
    const createScheduleManager = (schedule: CuePointSchedule, loader: AdsLoader) =>
      new VmapAdsManager(schedule, loader);
    this.adsLoader = this.registerDisposable(
      new PlayerAdsLoader({ createAdsManager, createScheduleManager }, adContainer),
    );
  }
}
