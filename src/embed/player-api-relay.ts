import { Disposable } from '../base/events/disposable';
import { getConfigValueOrUndefined } from '../base/page/config-registry';
import { normalizePlaylistLoadArgs, normalizeVideoLoadArgs, parseVideoUrlArgs } from '../base/page/load-arguments';
import { PromptTimer } from '../base/timing/prompt-timer';
import { EarlyEvents } from './early-events';
import { type ApiListener, canCallPlayer, type PlayerApi } from './embed-player-api';
import { isNetworkSlow } from './network-speed';
import { attachTwoStageToken } from './two-stage-tokens';
import {
  type ApiInfo,
  apiInfoDelivery,
  connectedNotice,
  type FrameMessage,
  getValueKey,
  infoDelivery,
  initialDelivery,
  isLoadMethod,
  PlayerState,
  type PlayerValues,
  unknownQuality,
} from './widget-messages';
import { type MessageListener, WidgetChannel } from './window-message-channel';

/**
 * The host page gets these events even if they happen before it listens, because the player starts without waiting for
 * the host page.
 */
const earlyEventNames: readonly string[] = ['onStateChange', 'onPlaybackQualityChange', 'onError'];

/** Events after which the options of the player's modules may have changed. */
const optionEvents: readonly string[] = ['onApiChange', 'captionschanged'];

/** Connects the player in this frame with a widget in the host page. */
export class PlayerApiRelay extends Disposable {
  private isPlayerReady = false;
  /** Whether the host page listens and has got the player's values. */
  private isDelivered = false;
  /**
   * Updates that happened before the host page listens. Their values are only read once it does, because many pages
   * never listen.
   */
  private readonly missedUpdates = new Set<() => void>();
  private readonly forwardedEvents = new Set<string>();
  /** Commands that wait for the player. Some host pages send them as soon as the frame has loaded. */
  private readonly earlyCommands: (() => void)[] = [];
  private readonly earlyEvents = this.registerDisposable(new EarlyEvents((event, info) => this.send(event, info)));
  private readonly channel = this.registerDisposable(new WidgetChannel());
  private readonly deliveryTimer = this.registerDisposable(new PromptTimer(() => this.deliverAll()));

  constructor(private readonly api: PlayerApi) {
    super();
    const { channel } = this;
    channel.isEnforced = Boolean(getConfigValueOrUndefined('WIDGET_ID_ENFORCE'));
    channel.sessionId = getConfigValueOrUndefined('WIDGET_ID') || undefined;
    channel.onListening = (newcomer) => this.answerListening(newcomer);
    channel.onCommand = (method, args, origin) => {
      if (method === 'addEventListener' && args.length) this.forwardEvent(String(args[0]));
      else if (this.isPlayerReady || api.isReady()) this.runCommand(method, args, origin);
      else this.earlyCommands.push(() => this.runCommand(method, args, origin));
    };
    this.subscribe('onReady', () => this.onPlayerReady());
    // Subscribes to updates before it subscribes for the host page, so that the page gets the new values before the
    // event itself.
    this.subscribeToUpdates();
    for (const event of earlyEventNames) this.passOn(event);
  }

  private subscribe(event: string, listener: ApiListener): void {
    this.api.addEventListener(event, listener);
    this.addDisposeCallback(() => this.api.removeEventListener(event, listener));
  }

  private onPlayerReady(): void {
    this.isPlayerReady = true;
    // Adds the events from the time in which the player was created: the video may have begun then, when nobody could
    // listen yet.
    for (const { event, info } of this.getCurrentEvents()) this.earlyEvents.add(event, info);
    for (const command of this.earlyCommands.splice(0)) command();
    // Sends the values a moment later, because the player's first request for media is more urgent.
    if (this.channel.isConnected()) this.deliveryTimer.start();
  }

  /** Returns events that describe the player's current state and quality. */
  private getCurrentEvents(): FrameMessage[] {
    const { getPlayerState, getPlaybackQuality } = this.api;
    const state = getPlayerState?.();
    if (state === undefined || state === PlayerState.UNSTARTED) return [];
    const events = [{ event: 'onStateChange', info: state }];
    const quality = getPlaybackQuality?.();
    const isShown = state !== PlayerState.CUED && quality && quality !== unknownQuality;
    if (isShown) events.push({ event: 'onPlaybackQualityChange', info: quality });
    return events;
  }

  /**
   * Answers "listening", which the host page repeats until it gets a message. So this method always sends something.
   */
  private answerListening(newcomer: MessageListener | undefined): void {
    if (this.isPlayerReady && !this.isDelivered) this.deliverAll();
    else if (this.isDelivered && newcomer) this.informNewcomer(newcomer);
    else this.channel.send({ event: connectedNotice, info: null });
  }

  /** Sends the player's values and the missed updates to the host page, and then the events that it requests. */
  private deliverAll(): void {
    if (this.isDelivered) return;
    this.isDelivered = true;
    this.deliverValues();
    this.missedUpdates.forEach((update) => {
      update();
    });
    this.earlyEvents.start();
  }

  private informNewcomer(newcomer: MessageListener): void {
    this.deliverValues([newcomer]);
    for (const message of this.getCurrentEvents()) {
      if (!this.earlyEvents.isPending(message.event)) this.channel.send(message, [newcomer]);
    }
  }

  private deliverValues(listeners?: readonly MessageListener[]): void {
    this.channel.send({ event: initialDelivery, info: this.getSnapshot() }, listeners);
    this.channel.send({ event: 'onReady', info: null }, listeners);
  }

  private forwardEvent(event: string): void {
    if (event === 'onReady' || this.forwardedEvents.has(event)) return;
    this.forwardedEvents.add(event);
    this.earlyEvents.request(event);
    if (!earlyEventNames.includes(event)) this.passOn(event);
    // The player loads the captions module only if "onCaptionsTrackListChanged" has a listener. So this adds one: a
    // host page that wants the modules' options also needs those of the captions.
    if (optionEvents.includes(event)) this.subscribe('onCaptionsTrackListChanged', () => {});
  }

  private passOn(event: string): void {
    this.subscribe(event, (info?: unknown) => this.earlyEvents.add(event, info));
  }

  private send(event: string, info: unknown = null): void {
    this.channel.send({ event, info });
  }

  private subscribeToUpdates(): void {
    this.sendUpdatesOn('onVideoProgress', 'currentTime', [
      ...['getVideoBytesLoaded', 'getVideoLoadedFraction', 'getPlaybackRate', 'getMediaReferenceTime'],
      // The duration is sent each time, because the duration of a live video grows.
      ...['getProgressState', 'getDuration'],
    ]);
    this.sendUpdatesOn('onVolumeChange', null, ['isMuted', 'getVolume']);
    const sendOptions = () => this.sendModuleOptions();
    for (const event of optionEvents) this.updateOn(event, sendOptions);
    // Also sends the duration and whether the video is live, because both are known by now. Sends the current time
    // because, after an ad, the host page still has the ad's time.
    this.sendUpdatesOn('onPlaybackQualityChange', 'playbackQuality', ['getCurrentTime', 'getDuration', 'getVideoData']);
    this.sendUpdatesOn('onPlaybackRateChange', 'playbackRate');
    this.sendUpdatesOn('onStateChange', 'playerState', [
      ...['getCurrentTime', 'getDuration', 'getVideoData', 'getVideoStartBytes', 'getVideoBytesTotal'],
      ...['getVideoLoadedFraction', 'getPlaybackQuality', 'getAvailableQualityLevels', 'getVideoUrl', 'getPlaylist'],
      ...['getPlaylistIndex', 'getPlaybackRate', 'getMediaReferenceTime'],
      ...['getVideoContentRect', 'getProgressState', 'getStoryboardFormat'],
    ]);
    this.sendUpdatesOn('onPlaylistUpdate', null, ['getPlaylist', 'getPlaylistIndex']);
    this.sendUpdatesOn('onWebglSettingsChanged', null, ['getSphericalProperties']);
  }

  /** Sends the values of these getters at each event. `key` is the name under which the event's own value is sent. */
  private sendUpdatesOn(event: string, key: string | null, getters: readonly string[] = []): void {
    this.updateOn(event, (value) => {
      const values = key === 'playerState' && this.hasPassed(value) ? {} : this.readValues(getters);
      if (key && value !== undefined) values[key] = value;
      // The phone app's page decides by this when it tells the app of the new quality.
      if (key === 'playbackQuality') values.isNetworkSlow = isNetworkSlow();
      if (Object.keys(values).length) this.earlyEvents.addValues(infoDelivery, addReadingTime(values));
    });
  }

  /**
   * Whether the video to which this state belongs was stopped or replaced. The player's current values then belong to
   * the next state, which is reported soon.
   */
  private hasPassed(state: unknown): boolean {
    const { getPlayerState, getPlaybackQuality } = this.api;
    const isBegun = state !== undefined && state !== PlayerState.UNSTARTED;
    return isBegun && getPlaybackQuality?.() === unknownQuality && state !== getPlayerState?.();
  }

  /**
   * Calls `update` with the event's value at each event. Events that happen before the host page listens are only
   * noted: once it listens, `update` runs a single time for all of them, without a value.
   */
  private updateOn(event: string, update: (value?: unknown) => void): void {
    this.subscribe(event, (value: unknown) => {
      if (this.isDelivered) update(value);
      else this.missedUpdates.add(update);
    });
  }

  /** Returns the values of these getters, without those that this player doesn't have. */
  private readValues(getters: readonly string[]): PlayerValues {
    const values: PlayerValues = {};
    for (const getter of getters) {
      const key = getValueKey(getter);
      if (key && this.api[getter]) values[key] = this.api[getter]!();
    }
    return values;
  }

  private getSnapshot(): PlayerValues {
    const apiInterface = this.api.getApiInterface!() as string[];
    return addReadingTime({ ...this.readValues(apiInterface), apiInterface, isNetworkSlow: isNetworkSlow() });
  }

  private sendModuleOptions(): void {
    const { getOption, getOptions } = this.api;
    const namespaces = (getOptions?.() as string[] | undefined) ?? [];
    const info: ApiInfo = { namespaces };
    for (const module of namespaces) {
      const options = (getOptions?.(module) as string[] | undefined) ?? [];
      const values: Record<string, unknown> = { options };
      for (const option of options) values[option] = getOption?.(module, option);
      info[module] = values;
    }
    this.earlyEvents.addValues(apiInfoDelivery, info);
  }

  private runCommand(method: string, args: unknown[], origin: string): void {
    if (!canCallPlayer(this.api, method)) return;
    const isLoad = isLoadMethod(method);
    this.api.handleExternalCall!(method, isLoad && args.length ? [buildLoadRequest(method, args)] : args, origin);
    if (isLoad) this.earlyEvents.addValues(infoDelivery, this.getSnapshot());
  }
}

/** Adds the time of reading, from which the host page calculates the current playback time. */
function addReadingTime(values: PlayerValues): PlayerValues {
  if ('currentTime' in values) values.currentTimeLastUpdated_ = Date.now() / 1000;
  return values;
}

function buildLoadRequest(method: string, args: unknown[]): object {
  const [first] = args;
  const isRequest = typeof first === 'object' && first !== null && !Array.isArray(first);
  const request = isRequest ? first : normalizeLoadArgs(method, args);
  attachTwoStageToken(request);
  return request;
}

function normalizeLoadArgs(method: string, args: unknown[]): object {
  switch (method.replace(/^(?:cue|load)/, '')) {
    case 'VideoById':
      return normalizeVideoLoadArgs(...(args as Parameters<typeof normalizeVideoLoadArgs>));
    case 'VideoByUrl':
      return parseVideoUrlArgs(...(args as Parameters<typeof parseVideoUrlArgs>));
    case 'Playlist':
      return normalizePlaylistLoadArgs(...(args as Parameters<typeof normalizePlaylistLoadArgs>));
    default:
      return {};
  }
}
