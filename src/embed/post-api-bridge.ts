import { Disposable } from '../base/events/disposable';
import { normalizePlaylistLoadArgs, normalizeVideoLoadArgs } from '../base/page/load-arguments';
import { type ApiListener, canCallPlayer, type PlayerApi } from './embed-player-api';
import type { NamedValues, PostApiChannel } from './post-api';
import { attachTwoStageToken } from './two-stage-tokens';
import { getValueKey } from './widget-messages';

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

/**
 * For each command, a function that turns its named values into the arguments of the player's method. Commands that
 * aren't listed have no arguments.
 */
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

/** The results of these commands are sent back to the parent page. */
const answeredCommands: readonly string[] = [
  ...['isMuted', 'getVolume', 'getPlaybackRate', 'getAvailablePlaybackRates', 'getVideoLoadedFraction'],
  ...['getPlayerState', 'getCurrentTime', 'getPlaybackQuality', 'getAvailableQualityLevels', 'getDuration'],
  ...['getVideoUrl', 'getVideoEmbedCode', 'getPlaylist', 'getPlaylistIndex', 'getOptions', 'getOption'],
];

/** For each event, the name under which its value is sent. The values of all other events are called "value". */
const eventValueNames: ReadonlyMap<string, string> = /* @__PURE__ */ new Map([
  ['onStateChange', 'playerState'],
  ['onPlaybackQualityChange', 'playbackQuality'],
  ['onPlaybackRateChange', 'playbackRate'],
  ['onError', 'errorCode'],
]);

/** Lets the parent page control the player by the messages of `post-api.ts`. */
export class PlayerApiBridge extends Disposable {
  /** For each event that the parent page has requested, the listener on the player. */
  private readonly forwarders = new Map<string, ApiListener>();

  constructor(
    private readonly api: PlayerApi,
    private readonly channel: PostApiChannel,
  ) {
    super();
    const key = channel.subscribe('command', this.receive, this);
    this.addDisposeCallback(() => channel.unsubscribeByKey(key));
    // Tells the parent page that commands are accepted now.
    this.send('RECEIVING');
  }

  private send(command: string, data?: NamedValues): void {
    // Sends nothing once this object is disposed. The player may still deliver an event after that.
    if (!this.isDisposed()) this.channel.send(command, data);
  }

  private receive(command: string, data: NamedValues | undefined, origin: string): void {
    if (command === 'addEventListener') this.addForwarder(data?.event);
    else if (command === 'removeEventListener') this.removeForwarder(data?.event);
    else this.runCommand(command, data ?? {}, origin);
  }

  private addForwarder(event: unknown): void {
    if (typeof event !== 'string' || this.forwarders.has(event)) return;
    const forwarder = (value?: unknown) => this.send(event, nameEventValue(event, value));
    this.forwarders.set(event, forwarder);
    this.api.addEventListener(event, forwarder);
  }

  private removeForwarder(event: unknown): void {
    const forwarder = this.forwarders.get(event as string);
    if (!forwarder) return;
    this.forwarders.delete(event as string);
    this.api.removeEventListener(event as string, forwarder);
  }

  private runCommand(command: string, data: NamedValues, origin: string): void {
    if (!canCallPlayer(this.api, command)) return;
    const args = argumentBuilders.get(command)?.(data) ?? [];
    const result = this.api.handleExternalCall!(command, args, origin);
    if (!answeredCommands.includes(command)) return;
    this.send(command, result === undefined || result === null ? {} : { [getValueKey(command)!]: result });
  }

  protected override releaseResources(): void {
    this.forwarders.forEach((_, event) => {
      this.removeForwarder(event);
    });
    super.releaseResources();
  }
}

function nameEventValue(event: string, value: unknown): NamedValues | undefined {
  if (event === 'onReady' || value === undefined || value === null) return undefined;
  return { [eventValueNames.get(event) ?? 'value']: value };
}
