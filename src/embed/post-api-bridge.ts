import { Disposable } from '../base/events/disposable';
import { normalizePlaylistLoadArgs, normalizeVideoLoadArgs } from '../base/page/load-arguments';
import { type ApiListener, canCallPlayer, type PlayerApi } from './embed-player-api';
import type { NamedValues, PostApiChannel } from './post-api';
import { attachTwoStageToken } from './two-stage-tokens';
import { getValueKey } from './widget-messages';

/** Runs the commands of a channel and forwards the events that they ask for. */
export abstract class ApiCommandReceiver extends Disposable {
  private isStarted = false;
  private readonly forwarders = new Map<string, ApiListener>();

  constructor(private readonly channel: PostApiChannel) {
    super();
    const key = channel.subscribe('command', this.receive, this);
    this.addDisposeCallback(() => channel.unsubscribeByKey(key));
  }

  protected abstract subscribe(event: string, listener: ApiListener): void;
  protected abstract unsubscribe(event: string, listener: ApiListener): void;
  protected abstract getEventData(event: string, value: unknown): NamedValues | undefined;
  /** Answers what to send back, if anything. */
  protected abstract runCommand(command: string, data: NamedValues, origin: string): NamedValues | undefined;

  /** Tells the other side that it can begin. */
  start(): void {
    if (this.isStarted) return;
    this.isStarted = true;
    this.send('RECEIVING');
  }

  private send(command: string, data?: NamedValues): void {
    if (this.isStarted && !this.isDisposed()) this.channel.send(command, data);
  }

  private receive(command: string, data: NamedValues | undefined, origin: string): void {
    if (!this.isStarted || this.isDisposed()) return;
    const values = data ?? {};
    if (command === 'addEventListener') this.addForwarder(values.event);
    else if (command === 'removeEventListener') this.removeForwarder(values.event);
    else {
      const answer = this.runCommand(command, values, origin);
      if (answer) this.send(command, answer);
    }
  }

  private addForwarder(event: unknown): void {
    if (typeof event !== 'string' || this.forwarders.has(event)) return;
    const forwarder = (value?: unknown) => this.send(event, this.getEventData(event, value));
    this.forwarders.set(event, forwarder);
    this.subscribe(event, forwarder);
  }

  private removeForwarder(event: unknown): void {
    const forwarder = this.forwarders.get(event as string);
    if (!forwarder) return;
    this.forwarders.delete(event as string);
    this.unsubscribe(event as string, forwarder);
  }

  protected override releaseResources(): void {
    this.forwarders.forEach((_, event) => {
      this.removeForwarder(event);
    });
    super.releaseResources();
  }
}

type ArgumentBuilder = (data: NamedValues) => unknown[];

const take =
  (...names: string[]): ArgumentBuilder =>
  (data) =>
    names.map((name) => data[name]);

const takeRequest =
  (normalize: (data: NamedValues) => object): ArgumentBuilder =>
  (data) => {
    const request = normalize(data);
    attachTwoStageToken(request);
    return [request];
  };

const takeVideo = /* @__PURE__ */ takeRequest(normalizeVideoLoadArgs);
const takePlayerVars = /* @__PURE__ */ takeRequest((data) => data);
const takePlaylist = /* @__PURE__ */ takeRequest(normalizePlaylistLoadArgs);

/** How the named values of a command become the arguments of the player's method. Methods not listed take none. */
const argumentBuilders: ReadonlyMap<string, ArgumentBuilder> = /* @__PURE__ */ new Map([
  ['loadVideoById', takeVideo],
  ['cueVideoById', takeVideo],
  ['loadVideoByPlayerVars', takePlayerVars],
  ['cueVideoByPlayerVars', takePlayerVars],
  ['loadPlaylist', takePlaylist],
  ['cuePlaylist', takePlaylist],
  ['seekTo', take('seconds', 'allowSeekAhead')],
  ['playVideoAt', take('index')],
  ['setVolume', take('volume')],
  ['setPlaybackQuality', take('suggestedQuality')],
  ['setPlaybackRate', take('suggestedRate')],
  ['setLoop', take('loopPlaylists')],
  ['setShuffle', take('shufflePlaylist')],
  ['getOptions', take('module')],
  ['getOption', take('module', 'option')],
  ['setOption', take('module', 'option', 'value')],
  ['handleGlobalKeyDown', take('keyCode', 'shiftKey')],
]);

/** Their results go back, under the name of what they read. */
const answeredCommands: readonly string[] = [
  ...['isMuted', 'getVolume', 'getPlaybackRate', 'getAvailablePlaybackRates', 'getVideoLoadedFraction'],
  ...['getPlayerState', 'getCurrentTime', 'getPlaybackQuality', 'getAvailableQualityLevels', 'getDuration'],
  ...['getVideoUrl', 'getVideoEmbedCode', 'getPlaylist', 'getPlaylistIndex', 'getOptions', 'getOption'],
];

/** Under which name an event's value is sent, where that isn't "value". */
const eventValueNames: ReadonlyMap<string, string> = /* @__PURE__ */ new Map([
  ['onStateChange', 'playerState'],
  ['onPlaybackQualityChange', 'playbackQuality'],
  ['onPlaybackRateChange', 'playbackRate'],
  ['onError', 'errorCode'],
]);

/** Lets the page around the frame steer the player by messages. */
export class PlayerApiBridge extends ApiCommandReceiver {
  constructor(
    private readonly api: PlayerApi,
    channel: PostApiChannel,
  ) {
    super(channel);
    this.start();
  }

  protected override subscribe(event: string, listener: ApiListener): void {
    this.api.addEventListener(event, listener);
  }

  protected override unsubscribe(event: string, listener: ApiListener): void {
    this.api.removeEventListener(event, listener);
  }

  protected override getEventData(event: string, value: unknown): NamedValues | undefined {
    if (event === 'onReady' || value === undefined || value === null) return undefined;
    return { [eventValueNames.get(event) ?? 'value']: value };
  }

  protected override runCommand(command: string, data: NamedValues, origin: string): NamedValues | undefined {
    if (!canCallPlayer(this.api, command)) return undefined;
    const args = argumentBuilders.get(command)?.(data) ?? [];
    const result = this.api.handleExternalCall!(command, args, origin);
    if (!answeredCommands.includes(command)) return undefined;
    return result === undefined || result === null ? {} : { [getValueKey(command)!]: result };
  }
}
