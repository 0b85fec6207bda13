import { Disposable } from '../../../base/events/disposable';
import { logError } from '../../../base/logging/error-log';
import { sendLastPing } from '../../../base/net/pings';
import { addUrlParams, type QueryValues } from '../../../base/net/query-strings';
import { networkProbeUrl } from '../../../base/page/service-settings';
import { makeClientNonce } from '../../../base/values/nonces';
import { BackChannel, type ReceivingChannel } from './back-channel';
import { type ChannelTestResults, LongPollChannelTest, type TestedChannel } from './channel-test';
import { type ChannelMap, type ForwardChannel, ForwardRequests } from './forward-requests';
import { ChannelError, type RequestFailure } from './long-poll-request';
import { loadProbeImage } from './probe-image';

export enum ChannelState {
  Closed = 0,
  Testing = 1,
  Opening = 2,
  Open = 3,
}

/** The owner of a channel. It gets the messages and events. */
export interface ChannelHandler {
  /** Returns the parameters for the next request. Called for each request, because the parameters may change. */
  getRequestParams(): QueryValues;
  onOpened(): void;
  onMessage(payload: unknown[]): void;
  onError(failure: RequestFailure): void;
  /**
   * Called when the channel has closed. `unsentMaps`: messages that were never sent. `lostMaps`: messages that may have
   * been lost on their way.
   */
  onClosed(unsentMaps: ChannelMap[], lostMaps?: ChannelMap[]): void;
}

/**
 * The server's answer to sent messages: whether it has an open request to write on (0 or 1), the id of its last
 * message, and the number of bytes that it still has to write.
 */
type ForwardReply = [hasBackChannel: number, arrayId: number, backlogBytes: number];

function isForwardReply(content: unknown): content is ForwardReply {
  return Array.isArray(content) && content.length === 3 && content.every((item) => typeof item === 'number');
}

/** If the server has fewer bytes than this left to write, its earlier messages should have arrived by now. */
const MAX_BACKLOG_BYTES = 37_500;

/**
 * A connection in both directions, made of plain requests. One request stays open for the server's messages, the others
 * send the client's. Each channel is used for one session.
 */
export class LongPollChannel extends Disposable implements TestedChannel, ForwardChannel, ReceivingChannel {
  state = ChannelState.Testing;
  version = 8;
  sessionId = '';
  lastArrayId = -1;
  isChunked = false;
  private readonly test: LongPollChannelTest;
  private readonly forwardRequests = this.registerDisposable(new ForwardRequests(this));
  private readonly backChannel = this.registerDisposable(new BackChannel(this));
  private cancelProbe = () => {};

  constructor(
    private readonly handler: ChannelHandler,
    private readonly path: string,
    private readonly params: QueryValues,
    testResults?: ChannelTestResults,
  ) {
    super();
    this.test = this.registerDisposable(new LongPollChannelTest(this, `${path}/test`, testResults));
    this.addDisposeCallback(() => this.cancelProbe());
  }

  connect(): void {
    this.test.start();
  }

  handleTestResult(isChunked: boolean): void {
    this.isChunked = isChunked;
    this.state = ChannelState.Opening;
    this.forwardRequests.bind();
  }

  send(map: ChannelMap): void {
    if (this.state === ChannelState.Closed) throw new Error('Invalid operation: sending map when state is closed');
    this.forwardRequests.add(map);
  }

  isOpen(): boolean {
    return this.state === ChannelState.Open;
  }

  hasRequest(): boolean {
    return this.forwardRequests.isBusy() || this.backChannel.isBusy();
  }

  hasDelivered(): boolean {
    return this.forwardRequests.hasDelivered();
  }

  /** Repeats failed requests now, without waiting for the delay between retries. */
  retryNow(): void {
    this.forwardRequests.retryNow();
    this.backChannel.retryNow();
  }

  buildUrl(path: string, params: Record<string, string>): string {
    return addUrlParams(path, {
      ...this.params,
      VER: this.version,
      ...this.handler.getRequestParams(),
      ...params,
      zx: makeClientNonce(),
    });
  }

  buildBindUrl(params: Record<string, string>): string {
    const session = this.sessionId && { SID: this.sessionId, AID: String(this.lastArrayId) };
    return this.buildUrl(`${this.path}/bind`, { ...session, ...params });
  }

  handleForwardFrame(content: unknown, startTime: number): void {
    if (!this.isOpen()) this.receiveArrays(content);
    else if (isForwardReply(content)) this.handleForwardReply(content, startTime);
    else this.fail({ code: ChannelError.BadReply, status: 200 });
  }

  private handleForwardReply([hasBackChannel, arrayId, backlogBytes]: ForwardReply, startTime: number): void {
    if (!hasBackChannel) this.backChannel.handleMissing(startTime);
    else if (arrayId > this.lastArrayId && backlogBytes < MAX_BACKLOG_BYTES) this.backChannel.handleBacklog();
  }

  receiveArrays(content: unknown): void {
    if (!Array.isArray(content)) {
      this.fail({ code: ChannelError.BadData, status: 200 });
      return;
    }
    for (const array of content) {
      if (this.state === ChannelState.Closed || this.isDisposed()) return;
      // Logs a broken message, and goes on with the next one.
      try {
        this.receive(array);
      } catch (error) {
        logError(error);
      }
    }
  }

  private receive([id, payload]: [number, unknown[]]): void {
    this.lastArrayId = id;
    const [name] = payload;
    const wasOpen = this.isOpen();
    if (wasOpen) this.backChannel.noteData();
    if (name === 'stop') this.fail({ code: ChannelError.Stopped, status: 200 });
    else if (!wasOpen && name === 'c') this.open(payload);
    else if (wasOpen && name !== 'noop') this.handler.onMessage(payload);
  }

  private open([, sessionId, , version]: unknown[]): void {
    this.sessionId = String(sessionId);
    this.version = Number(version) || 6;
    this.state = ChannelState.Open;
    this.backChannel.start();
    this.handler.onOpened();
  }

  fail(failure: RequestFailure): void {
    this.state = ChannelState.Closed;
    this.stopRequests();
    this.handler.onError(failure);
    this.handler.onClosed(this.forwardRequests.takeUnsentMaps(), this.forwardRequests.takeLostMaps());
    const mayBeOffline = failure.code === ChannelError.RequestFailed || failure.code === ChannelError.Blocked;
    if (!mayBeOffline || this.isDisposed()) return;
    const url = addUrlParams(networkProbeUrl, { zx: makeClientNonce() });
    this.cancelProbe = loadProbeImage(url, 10_000, (isLoaded) => {
      if (isLoaded) return;
      this.handler.onError({ code: ChannelError.NetworkDown, status: 0 });
      this.handler.onClosed([]);
    });
  }

  /** Ends the session. */
  terminate(): void {
    this.stopRequests();
    if (this.isOpen()) {
      const params = { RID: this.forwardRequests.takeNextRequestId(), TYPE: 'terminate' };
      sendLastPing(this.buildBindUrl(params));
    }
    this.state = ChannelState.Closed;
    this.handler.onClosed(this.forwardRequests.takeUnsentMaps());
  }

  private stopRequests(): void {
    this.test.dispose();
    this.forwardRequests.dispose();
    this.backChannel.dispose();
  }
}
