/*
 * Builds one player out of its parts, connects their events, and takes it from insertion in the
 * page to release. Field initializers create the parts in textual order, and the constructor then
 * creates the main player and subscribes to the internal channel. Nothing is put into the page
 * until `start`, which sets the video data, prepares the root element and the media element,
 * presents the main player and starts or cues the video. From then on the parts reach each other
 * through this object, and events from the internal channel are passed to the part that handles
 * them. On release, the parts that depend on others go first.
 */
import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { Disposable } from '../../base/events/disposable';
import { subscribeGlobalTopic, unsubscribeGlobalKeys } from '../../base/events/global-topics';
import { logError } from '../../base/logging/error-log';
import { getFullscreenChangeEventName } from '../../base/page/fullscreen-interface';
import { storePresetQuality } from '../../base/storage/player-settings';
import { OneShotTimer } from '../../base/timing/timers';
import type { Size } from '../../base/values/geometry';
import { PlayerTypes } from '../../base/values/player-numbers';
import { useFullVp9CodecStrings } from '../../media/manifest/vp9-mime-type';
import { useInlineFallbackHost } from '../../media/media-url';
import { useSpriteIcons } from '../../ui/icon-mode';
import { parseBoolArg } from '../../videodata/argument-parsers';
import type { PlayerLaunchConfig } from '../../videodata/launch-config';
import { PlayerConfig } from '../../videodata/player-config';
import { PlayerModuleApi } from '../api/module-api';
import { PlayerApi } from '../api/player-api';
import { PublicPlayerApi } from '../api/public-player-api';
import type { CueRange } from '../cues/cue-range';
import { ModuleManager } from '../modules/module-manager';
import type { PlayerStateChange } from '../state/player-state';
import { PlayerVisibility } from '../state/player-visibility';
import { PlayerCsiTimer } from '../stats/latency-timer';
import { createVisibilityObserver } from '../view/embed-visibility';
import { PlayerRootElement } from '../view/root-element';
import { VisualElementLogger } from '../view/visual-element-logger';
import type { ApplicationContext } from './application-context';
import { ApplicationState } from './application-state';
import { Cameras } from './cameras';
import { CueRangeEvents } from './cue-range-events';
import { Fullscreen } from './fullscreen';
import { InitialVideo } from './initial-video';
import { MediaElementOwner } from './media-element-owner';
import { checkModuleBaseUrl, getModuleBaseUrl } from './module-base-url';
import { PlaybackCommands } from './playback-commands';
import { getPlaybackStatsArgs } from './playback-stats-args';
import { PlayerEvents } from './player-events';
import { PlayerReactions } from './player-reactions';
import { PlayerRegistry } from './player-registry';
import { PlaylistFollowing } from './playlist-following';
import { PreloadedPlayers } from './preloaded-players';
import { QueuedPlayback } from './queued-playback';
import { StartUpSignals } from './start-up-signals';
import { VideoDataReactions } from './video-data-reactions';
import { VideoLoading } from './video-loading';
import { ViewMilestones } from './view-milestones';
import { Volume } from './volume';

/**
 * Milliseconds between the loading of the media's metadata, which may change the picture's size, and the new layout.
 */
const LAYOUT_DELAY = 16;

/** One player in the page. Creates and connects the parts that do the work, and releases them at the end. */
export class Application extends Disposable implements ApplicationContext {
  /**
   * Needs `launchConfig` to be assigned already. TypeScript assigns parameter properties before
   * the field initializers when `useDefineForClassFields` is off. With native class fields,
   * `launchConfig` would still be undefined here.
   */
  readonly config = this.registerDisposable(new PlayerConfig(this.launchConfig.args));
  sizeButtonEnabled = parseBoolArg(this.config.isDetailPage(), this.config.args.enablesizebutton);
  widescreen = parseBoolArg(false, this.config.args.player_wide);
  readonly visibility = this.registerDisposable(new PlayerVisibility());
  private readonly listeners = this.registerDisposable(new DomListenerGroup(this));
  readonly events = this.registerDisposable(new PlayerEvents(this.config));
  readonly visualElements = new VisualElementLogger(this.events.publicChannel);

  /**
   * These parts receive an application that is only half built. The fields above are ready for
   * their constructors, while those below, such as `rootView` and `modules`, are still undefined.
   */
  readonly players = new PlayerRegistry(this);
  readonly cameras = new Cameras(this);
  readonly preloaded = new PreloadedPlayers(this);
  readonly states = new ApplicationState(this);
  readonly elements = new MediaElementOwner(this);
  readonly commands = new PlaybackCommands(this);
  readonly loading = new VideoLoading(this);
  readonly queue = new QueuedPlayback(this);
  readonly playlists = new PlaylistFollowing(this);
  readonly reactions = new PlayerReactions(this);
  readonly startUp = new StartUpSignals(this);
  readonly videoDataReactions = new VideoDataReactions(this);
  readonly milestones = new ViewMilestones(this);
  readonly volume = new Volume(this);
  readonly fullscreen = new Fullscreen(this);
  readonly cueEvents = new CueRangeEvents(this);
  private readonly initialVideo = new InitialVideo(this);

  /** An API object that always stands for the player that is shown at the moment. The modules get this object. */
  private readonly presentingApi = this.registerDisposable(new PlayerModuleApi(this));
  /**
   * Bound to the main player, so it keeps answering for the video while an ad or another player is
   * shown.
   */
  private readonly mainApi = this.registerDisposable(new PlayerModuleApi(this, PlayerTypes.Main));
  /** The API for the host page. Trusted pages get one with more methods. */
  readonly hostApi: PublicPlayerApi = this.registerDisposable(
    new (this.config.isTrustedEmbedder ? PlayerApi : PublicPlayerApi)(this, PlayerTypes.Main),
  );
  readonly rootView: PlayerRootElement = this.registerDisposable(new PlayerRootElement(this));
  readonly embedVisibility = createVisibilityObserver(this);
  /**
   * Must stay below the two API objects, because the module manager is given both of them.
   */
  readonly modules = this.createModuleManager();
  /**
   * Takes the module manager, so it can't move above `modules`.
   */
  readonly csiTimer = new PlayerCsiTimer(this.config, this.modules);
  /**
   * The callback reads `rootView` only when the timer fires.
   */
  readonly layoutTimer = this.registerDisposable(
    new OneShotTimer(() => this.rootView.updatePlayerSize(), LAYOUT_DELAY),
  );

  constructor(readonly launchConfig: PlayerLaunchConfig) {
    // The field initializers run as soon as this returns. They call `registerDisposable`, so the
    // base class must be set up first, and the lines below find the parts in place.
    super();
    this.visualElements.pause();
    // Comes before the subscriptions, so the handlers in `listenToPlayerEvents` don't hear events
    // raised while the main player is created.
    this.players.createMainPlayer();
    this.listenToPlayerEvents();
  }

  /** Inserts the player into the page, and opens the video that is named in the page's configuration. */
  start(container: HTMLElement): void {
    // Comes first, so that the settings are in force before the video data is set and the media
    // element is created.
    this.applyPageWideSettings();
    container.appendChild(this.rootView.element);
    // The steps in `completeApplicationSetup` create the media element and start or cue the video,
    // so the data must be there before them.
    this.initialVideo.setInitialVideoData();
    this.csiTimer.tick('fs');
    this.completeApplicationSetup();
    this.modules.loadUxModule();
  }

  /**
   * An arrow function in a field, so that it can be handed to a player as a plain function and
   * still know its application. The call inside reaches the imported function, not this field.
   * Being the last field, it isn't set yet while the constructors of the parts run.
   */
  readonly getPlaybackStatsArgs = () => getPlaybackStatsArgs(this);

  /**
   * Asks through the API that follows the shown player, unlike `allowsSeeking`, which asks through
   * the one bound to the main player.
   */
  getVisibilityState(): number {
    return this.presentingApi.getVisibilityState();
  }

  allowsSeeking(): boolean {
    return this.mainApi.isSeekAllowed();
  }

  private createModuleManager(): ModuleManager {
    const baseUrl = getModuleBaseUrl(this.launchConfig.assets.js ?? '', this.config.protocol);
    // The experiment turns the check off, so the check runs by default.
    if (!this.config.experiments.isEnabled('web_player_module_url_debug_killswitch')) checkModuleBaseUrl(baseUrl);
    return new ModuleManager(this.presentingApi, baseUrl, this, this.mainApi);
  }

  /**
   * Routes events of the internal channel to the parts that act on them. No subscription is kept
   * for later removal, because the channel belongs to `events`, which is released with the
   * application.
   */
  private listenToPlayerEvents(): void {
    const { events, fullscreen, milestones, players, queue, states } = this;
    const { internalChannel } = events;
    internalChannel.subscribe('crn_appapi', ({ id }: CueRange) => events.raiseApiEvent('onCueRangeEnter', id));
    internalChannel.subscribe('crx_appapi', ({ id }: CueRange) => events.raiseApiEvent('onCueRangeExit', id));
    // Entering and leaving such a range go to the same handler, which gets only the range and
    // isn't told which of the two happened.
    internalChannel.subscribe('crn_appad', (range: CueRange) => milestones.handleViewMilestone(range));
    internalChannel.subscribe('crx_appad', (range: CueRange) => milestones.handleViewMilestone(range));
    internalChannel.subscribe('crn_queued', () => queue.startQueuedVideo());
    // Through this subscription, state changes of the presenting player become the public states
    // that the host hears.
    internalChannel.subscribe('presentingplayerstatechange', ({ state }: PlayerStateChange) =>
      states.reportPlayerState(state),
    );
    internalChannel.subscribe('menusready', () => this.commands.updateStatsPanel());
    internalChannel.subscribe('resize', (size: Size) => fullscreen.onContentResize(size));
    // The flag is inverted: a slate that is shown (`true`) makes the stream inactive (`false`).
    // Without a presenting player, nothing happens.
    internalChannel.subscribe('offlineslatestatechange', (isShown: boolean) =>
      players.presentingPlayer?.live.setStreamActive(!isShown),
    );
  }

  /**
   * Sets switches that aren't tied to one application. The first two are only ever turned on here,
   * so a later player without the experiment doesn't turn them off again.
   */
  private applyPageWideSettings(): void {
    const { config } = this;
    if (config.experiments.isEnabled('html5_parse_inline_fallback_host')) useInlineFallbackHost();
    // Needs both the experiment and a browser that has the Media Capabilities API.
    if (config.experiments.isEnabled('html5_vp9_new_mime') && navigator.mediaCapabilities) useFullVp9CodecStrings();
    // Called with either value, so the player that started last decides.
    useSpriteIcons(config.useSpriteIcons);
    storePresetQuality();
  }

  private completeApplicationSetup(): void {
    this.setUpRootView();
    // Done before the steps that raise events. A listener that hears of the volume or of the first
    // state can already call the API on the element.
    this.hostApi.exposeOnElement(this.rootView.element);
    this.followWindow();
    this.elements.createMainMediaElement();
    this.volume.raiseVolumeChange();
    this.initialVideo.followInitialPlaylist();
    // The main player must be presenting before the video starts or is cued, because the host's
    // states are taken from the changes of the presenting player.
    this.players.presentPlayer(this.players.mainPlayer);
    this.initialVideo.startOrCue();
  }

  private setUpRootView(): void {
    const { config, rootView } = this;
    if (!config.allowsMultipleMediaElements) rootView.addClasses('tag-pool-enabled');
    if (config.isHouseBrandPlayer) rootView.addClasses('house-brand');
    if (config.playerStyle === 'qmz') rootView.addClasses('zvp-qmz', 'zvp-transparent');
    if (config.isOnServiceSite) {
      // This topic is global and outlives the player. Without the callback below, it would go on
      // calling a disposed player's root element.
      const key = subscribeGlobalTopic('zv-dom-content-change', () => rootView.updatePlayerSize());
      this.addDisposeCallback(() => unsubscribeGlobalKeys(key));
    }
  }

  private followWindow(): void {
    const { fullscreen, listeners, rootView } = this;
    const fullscreenChange = getFullscreenChangeEventName(rootView.element);
    // The name is missing where the browser offers no fullscreen event, and then there is nothing
    // to listen to.
    if (fullscreenChange) listeners.listen(rootView, fullscreenChange, () => fullscreen.onFullscreenChange());
    // Registered before the other resize listener, so the player has its new size when
    // `fullscreen` reacts.
    listeners.listen(window, 'resize', () => rootView.updatePlayerSize());
    listeners.listen(window, 'resize', () => fullscreen.onWindowResize());
  }

  /**
   * Releases the parts in a fixed order. Modules go first, while the players they may use still
   * exist, and the main player goes before its media element. The base class comes last, because
   * it releases the registered objects, such as `events` and `rootView`, that the steps may still
   * need.
   */
  protected override releaseResources(): void {
    // Each step is a function, so that even reading a part happens inside the `try`. If disposing
    // the main player throws, for example, the media element is still released. The main player is
    // looked up only now, because a preloaded one may have replaced the first.
    const steps = [
      () => this.modules.dispose(),
      () => this.queue.clearQueuedPlayback(),
      () => this.players.mainPlayer.dispose(),
      () => this.elements.releaseMediaElement(),
      () => this.players.disposeExtraPlayers(),
      () => this.playlists.replacePlaylist(),
      () => this.startUp.cancelTimingSubscription(),
    ];
    for (const step of steps) {
      try {
        step();
      } catch (error) {
        // Logs the error and goes on, because the other parts must be released all the same.
        logError(error);
      }
    }
    super.releaseResources();
  }
}
