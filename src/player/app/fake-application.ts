/*
 * Wires real players and their parts to one context object, so that tests can drive them and look
 * at the results. Each part receives the application itself and reaches the others through its
 * fields. The constructor wraps `publish` of the internal channel: an event is first written to
 * `raised` and then passed on to the listeners. `takeRaised` reads that record, and `raise` feeds
 * in events from the test. A test has to dispose its application and restore the mocks, because
 * the constructor also replaces a method on a prototype that other instances share.
 */
import { vi } from 'vitest';
import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { PlayerLaunchConfig } from '../../videodata/launch-config';
import { PlayerConfig } from '../../videodata/player-config';
import { CaptionRequests } from '../modules/caption-requests';
import type { ModuleSlots, PlayerModules } from '../modules/module-types';
import { PlayerVisibility } from '../state/player-visibility';
import { PlayerCsiTimer } from '../stats/latency-timer';
import { InfoRequests } from '../video/info-requests';
import type { PlayerRootElement } from '../view/root-element';
import type { VisualElementLogger } from '../view/visual-element-logger';
import type { ApplicationContext } from './application-context';
import { ApplicationState } from './application-state';
import { Cameras } from './cameras';
import { CueRangeEvents } from './cue-range-events';
import { Fullscreen } from './fullscreen';
import { MediaElementOwner } from './media-element-owner';
import { PlaybackCommands } from './playback-commands';
import { getPlaybackStatsArgs } from './playback-stats-args';
import type { PlayerEvent, PlayerEventMap } from './player-event-map';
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
 * An application for tests. The players and their parts are real, the view, the modules and the API aren't. No video
 * ever finishes loading.
 */
export class FakeApplication extends Disposable implements ApplicationContext {
  /**
   * The field initializers read `args`, so the constructor's parameter must be assigned before
   * they run.
   */
  readonly launchConfig = new PlayerLaunchConfig({ args: this.args });
  readonly config = this.registerDisposable(new PlayerConfig(this.args));
  widescreen = false;
  sizeButtonEnabled = false;
  readonly visibility = this.registerDisposable(new PlayerVisibility());
  readonly csiTimer = new PlayerCsiTimer(this.config);
  readonly events = this.registerDisposable(new PlayerEvents(this.config));
  /**
   * Tests resize the player by changing this object, because the view's stubs read it anew at each
   * call. `computePlayerSize` hands out the object itself, so a caller that keeps it sees later
   * changes too.
   */
  readonly size = { width: 640, height: 360 };
  private readonly rootElement = document.createElement('div');
  /**
   * Holds just some members of the real view. The cast hides the gaps from the type checker, so a
   * test that reaches another member, such as `getVideoAspectRatio`, has to assign it first.
   */
  readonly rootView = {
    element: this.rootElement,
    addEventListener: this.rootElement.addEventListener.bind(this.rootElement),
    removeEventListener: this.rootElement.removeEventListener.bind(this.rootElement),
    focus() {},
    updateNativeControls() {},
    attachVideoElement() {},
    detachVideoElement() {},
    updatePlayerSize() {},
    insertIntoPlayerLayer() {},
    computePlayerSize: () => this.size,
    computeVideoContentRect: () => ({ left: 0, top: 0, ...this.size }),
    isVideoVisible: () => true,
  } as unknown as PlayerRootElement;
  readonly embedVisibility = null;
  readonly visualElements = {
    updateScreen() {},
    registerVisualElement() {},
    trackVisualElement() {},
    nameServerElement() {},
    setVisualElementShown() {},
    click() {},
  } as unknown as VisualElementLogger;
  readonly hostApi = { logToGel: vi.fn() };
  /**
   * The modules and the caption requests share this one object, so a module that a test puts in
   * here is seen by both.
   */
  readonly slots: Partial<ModuleSlots> = {};
  readonly modules = {
    slots: this.slots,
    captions: new CaptionRequests(
      this.slots as ModuleSlots,
      this.events,
      () => false,
      () => {},
      () => false,
    ),
    pendingTicks: new Map(),
    pendingInfos: new Map(),
    createModulesForVideo: vi.fn(),
    restartAdModule() {},
    getVisualizerModule: () => null,
    loadRemoteModule() {},
    loadMenus() {},
    unloadModules() {},
    destroyAdModule() {},
  } as unknown as PlayerModules;
  readonly layoutTimer = this.registerDisposable(new OneShotTimer(() => {}));

  /**
   * From here on, the parts receive an application that is still being built. Fields are set from
   * top to bottom, so a part whose constructor reads another part must stand below it.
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
  readonly getPlaybackStatsArgs = () => getPlaybackStatsArgs(this);

  /** All events so far, each with its arguments. Events for the host page are included. */
  readonly raised: [name: string, ...args: unknown[]][] = [];

  constructor(private readonly args: PlayerArgs = {}) {
    super();
    // Without this, loading a video would send a request. The mock sits on the prototype, so it
    // also covers instances that the players create later.
    vi.spyOn(InfoRequests.prototype, 'requestVideoInfo').mockImplementation(() => {});
    const { publish } = this.events.internalChannel;
    // The original method was taken off its channel, so it needs the channel as `this` again.
    // Recording comes first: if a listener raises a further event, that one stands after its cause
    // in `raised`.
    this.events.internalChannel.publish = (name, ...args) => {
      this.raised.push([name, ...args]);
      return publish.call(this.events.internalChannel, name, ...args);
    };
    // The recorder is already in place, so events raised during these steps are in the record as
    // well. The main player must exist before it can be presented.
    this.players.createMainPlayer();
    this.elements.createMainMediaElement();
    this.players.presentPlayer(this.players.mainPlayer);
  }

  getVisibilityState(): number {
    return 0;
  }

  allowsSeeking(): boolean {
    return true;
  }

  /** Raises an event. Arguments that the test doesn't need may be left out. */
  raise(event: PlayerEvent, ...args: unknown[]): void {
    this.events.internalChannel.publish(event, ...(args as PlayerEventMap[PlayerEvent]));
  }

  /** Returns the arguments of all events with this name since the last such call, and forgets these events. */
  takeRaised(name: string): unknown[][] {
    const found = this.raised.filter(([raisedName]) => raisedName === name);
    // Finds the entry by identity, so of two events with equal arguments the right one goes.
    // Events with other names stay, in their order.
    for (const event of found) this.raised.splice(this.raised.indexOf(event), 1);
    return found.map(([, ...args]) => args);
  }

  /**
   * The parts are shut down before the base class releases its own resources.
   */
  protected override releaseResources(): void {
    this.queue.clearQueuedPlayback();
    this.players.mainPlayer.dispose();
    this.elements.releaseMediaElement();
    this.players.disposeExtraPlayers();
    this.playlists.replacePlaylist();
    this.startUp.cancelTimingSubscription();
    super.releaseResources();
  }
}
