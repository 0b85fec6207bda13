import { EventPublisher } from '../../../base/events/event-publisher';
import type { QueryValues } from '../../../base/net/query-strings';
import type { ChannelTestResults } from './channel-test';
import type { ChannelMap } from './forward-requests';
import { type ChannelHandler, ChannelState, LongPollChannel } from './long-poll-channel';
import { ChannelError, type RequestFailure } from './long-poll-request';
import { ReconnectTimer } from './reconnect-timer';

/** How this remote control identifies itself in every request. Each connection has its own record. */
export interface ChannelParams {
  device: 'REMOTE_CONTROL';
  id: string;
  name: string;
  app: string;
  qrxVersion: 3;
  theme?: string;
  capabilities?: string[];
  /** Token of the screen that was connected last. */
  divanixIdToken?: string;
  /** Id of the session that is resumed, and of the last message received in it. */
  OSID?: string;
  OAID?: string;
}

/** An open session, in the form in which a later page of the tab resumes it. */
export interface ChannelSession extends ChannelTestResults {
  sessionId: string;
  arrayId: number;
}

// biome-ignore lint/suspicious/noExplicitAny: the server's texts, each read by the handler of its message.
export type MessageParams = Record<string, any>;

export interface ChannelMessage {
  action: string;
  params: MessageParams;
}

export type DivanixChannelEvents = {
  handlerOpened: [];
  handlerClosed: [];
  handlerError: [code: ChannelError];
  handlerMessage: [message: ChannelMessage];
};

/**
 * Commands that are sent again if they may have been lost. Nobody expects any other to take effect later, such as a
 * seek.
 */
const lastingCommands: readonly string[] = ['setPlaylist', 'stopVideo'];

/**
 * Sends commands to the screen and receives its messages, through the pairing server. If the channel to that server
 * breaks, opens a new one.
 */
export class DivanixChannel extends EventPublisher<DivanixChannelEvents> implements ChannelHandler {
  readonly reconnectTimer = this.registerDisposable(new ReconnectTimer(() => this.reconnect()));
  private channel: LongPollChannel | undefined;
  /** Parameters for the requests that open a connection. */
  private connectParams: QueryValues | undefined;
  private connectReason = 0;
  private disconnectReason = 0;
  /** Whether the server has sent a message since it last refused a request. */
  private hasAnswered = false;
  /** The server's own id of the session. */
  private serverSessionId = '';
  /** Messages that wait until the channel is open. */
  private queue: ChannelMap[] = [];

  constructor(
    private readonly url: string,
    private readonly params: ChannelParams,
  ) {
    super();
    // Reconnects when the network is back, or when the browser shows a page again whose requests it had ended.
    const retryNow = () => {
      this.channel?.retryNow();
      this.reconnectTimer.fireIfActive();
    };
    for (const event of ['online', 'pageshow']) {
      window.addEventListener(event, retryNow);
      this.addDisposeCallback(() => window.removeEventListener(event, retryNow));
    }
  }

  connect(connectParams?: QueryValues, reason = 0, session?: ChannelSession | null): void {
    const previous = this.channel;
    if (previous?.state === ChannelState.Opening) return;
    this.serverSessionId = '';
    this.reconnectTimer.stop();
    this.connectParams = connectParams;
    this.connectReason = reason;
    // The channel of an earlier page has worked, so a single refusal doesn't end it here, either.
    if (session && !reason) this.hasAnswered = true;
    const resumed = previous ? { sessionId: previous.sessionId, arrayId: previous.lastArrayId } : session;
    if (resumed?.sessionId) {
      this.params.OSID = resumed.sessionId;
      this.params.OAID = String(resumed.arrayId);
    }
    previous?.dispose();
    this.channel = new LongPollChannel(this, this.url, this.params as unknown as QueryValues, session ?? undefined);
    this.channel.connect();
  }

  private reconnect(): void {
    if (!this.channel?.hasRequest()) this.connect(this.connectParams, this.connectReason);
  }

  /**
   * Sends a command. While the channel is opening, the command waits. If the channel is closed, the command is dropped.
   */
  sendMessage(command: string, params?: Record<string, unknown>): void {
    const map: ChannelMap = { _sc: command };
    for (const [key, value] of Object.entries(params ?? {})) if (value !== undefined) map[key] = value;
    const state = this.channel?.state;
    const isOpening = state === ChannelState.Testing || state === ChannelState.Opening;
    if (this.reconnectTimer.isActive() || isOpening) this.queue.push(map);
    else if (this.isOpen()) this.channel!.send(map);
  }

  /** Sets the screen's token. An empty one also ends the attempts to reconnect. */
  setToken(token: string): void {
    this.params.divanixIdToken = token;
    if (!token) this.reconnectTimer.stop();
  }

  disconnect(reason = 0): void {
    this.disconnectReason = reason;
    this.reconnectTimer.stop();
    this.channel?.terminate();
    this.disconnectReason = 0;
  }

  isOpen(): boolean {
    return this.channel?.state === ChannelState.Open;
  }

  /** Whether the server may have received the parameters with which the channel was opened. */
  isBound(): boolean {
    return this.isOpen() || this.channel?.state === ChannelState.Opening;
  }

  /** Whether the server has received all messages. */
  hasDelivered(): boolean {
    return this.isOpen() && this.channel!.hasDelivered();
  }

  getSession(): ChannelSession {
    const { isChunked, sessionId, lastArrayId } = this.channel!;
    return { firstTestResults: [''], secondTestResults: !isChunked, sessionId, arrayId: lastArrayId };
  }

  getRequestParams(): QueryValues {
    return {
      v: 2,
      gsessionid: this.serverSessionId || undefined,
      ui: this.disconnectReason || this.connectReason || undefined,
      ...this.connectParams,
    };
  }

  onOpened(): void {
    this.reconnectTimer.reset();
    this.connectParams = undefined;
    this.connectReason = 0;
    for (const map of this.queue.splice(0)) this.channel!.send(map);
    this.publish('handlerOpened');
  }

  onMessage([action, params]: [string, unknown]): void {
    if (action === 'S') {
      this.serverSessionId = String(params);
    } else if (action === 'gracefulReconnect') {
      this.reconnectTimer.start();
      this.channel!.terminate();
    } else {
      this.hasAnswered = true;
      this.publish('handlerMessage', { action, params: params && typeof params === 'object' ? params : {} });
    }
  }

  onError({ code, status }: RequestFailure): void {
    const isRefused = code === ChannelError.RequestFailed && status === 401;
    // The screen plays on while this channel is refused. So a channel that has worked is opened again once.
    if (!isRefused || this.hasAnswered) this.reconnectTimer.start();
    else this.reconnectTimer.stop();
    if (isRefused) this.hasAnswered = false;
    this.publish('handlerError', code);
  }

  onClosed(unsentMaps: ChannelMap[], lostMaps: ChannelMap[] = []): void {
    const repeatedMaps = lostMaps.filter(({ _sc: command }) => lastingCommands.includes(String(command)));
    if (this.reconnectTimer.isActive()) this.queue.push(...repeatedMaps, ...unsentMaps);
    else this.publish('handlerClosed');
  }

  protected override releaseResources(): void {
    this.disconnect();
    this.channel?.dispose();
    super.releaseResources();
  }
}
