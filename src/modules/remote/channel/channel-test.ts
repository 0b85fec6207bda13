import { Disposable } from '../../../base/events/disposable';
import { getPageUrlParts, joinUrl } from '../../../base/net/url-parts';
import { clearGuardedTimeout, setGuardedTimeout } from '../../../base/timing/timers';
import { ChannelError, LongPollRequest, type RequestEvents, type RequestFailure } from './long-poll-request';
import { loadProbeImage } from './probe-image';

/** The results of an earlier test. */
export interface ChannelTestResults {
  /**
   * Two prefixes of host names. The first isn't used. The second belongs to a host that restrictive networks block
   * first.
   */
  firstTestResults: string[];
  /** Whether the page can read replies only when they are complete. */
  secondTestResults: boolean;
}

/** The channel that is being tested. */
export interface TestedChannel {
  buildUrl(path: string, params: Record<string, string>): string;
  handleTestResult(isChunked: boolean): void;
  fail(failure: RequestFailure): void;
}

const MAX_PROBES = 3;

/** Tests whether the page can read replies while they are still being written. Runs before a channel opens. */
export class LongPollChannelTest extends Disposable {
  /** Cancels the current request or image. */
  private cancelStep = () => {};

  constructor(
    private readonly channel: TestedChannel,
    private readonly path: string,
    private readonly known?: ChannelTestResults,
  ) {
    super();
    this.addDisposeCallback(() => this.cancelStep());
  }

  start(): void {
    if (this.known) this.checkHost(this.known.firstTestResults[1]);
    else this.send({ MODE: 'init' }, { onEnd: (failure, text) => this.checkPrefixes(failure, text) });
  }

  private send(params: Record<string, string>, events: RequestEvents): void {
    const request = new LongPollRequest(this.channel.buildUrl(this.path, { ...params, t: '1' }), undefined, events);
    this.cancelStep = () => request.cancel();
  }

  private checkPrefixes(failure: RequestFailure | undefined, text: string): void {
    const prefixes = failure ? null : parseList(text);
    if (prefixes) this.checkHost(prefixes[1]);
    else this.fail(ChannelError.RequestFailed, failure);
  }

  private fail(code: ChannelError, failure?: RequestFailure): void {
    this.channel.fail({ code, status: failure?.status ?? 0 });
  }

  private checkHost(blockedPrefix: string | undefined, attempt = 1): void {
    if (!blockedPrefix) {
      this.checkTransport();
      return;
    }
    const { scheme, host, port } = getPageUrlParts();
    const address = joinUrl({ scheme, host: `${blockedPrefix}.${host}`, port, path: '/images/probe.gif' });
    this.cancelStep = loadProbeImage(this.channel.buildUrl(address, {}), 5000, (isLoaded) => {
      if (isLoaded) this.checkTransport();
      else if (attempt === MAX_PROBES) this.fail(ChannelError.Blocked);
      else this.waitToCheckHost(blockedPrefix, attempt + 1);
    });
  }

  private waitToCheckHost(blockedPrefix: string, attempt: number): void {
    const timer = setGuardedTimeout(() => this.checkHost(blockedPrefix, attempt), 2000);
    this.cancelStep = () => clearGuardedTimeout(timer);
  }

  /**
   * Sends a request whose answer comes in two parts, with a pause between them. If the first part arrives alone, the
   * page can read replies while they are being written.
   */
  private checkTransport(): void {
    if (this.known) {
      this.channel.handleTestResult(!this.known.secondTestResults);
      return;
    }
    this.send({ TYPE: 'xmlhttp' }, { onText: (text) => this.readPart(text), onEnd: (failure) => this.finish(failure) });
  }

  private readPart(text: string): void {
    if (text !== '11111') return;
    this.cancelStep();
    this.channel.handleTestResult(true);
  }

  private finish(failure: RequestFailure | undefined): void {
    if (failure) this.fail(ChannelError.RequestFailed, failure);
    else this.channel.handleTestResult(false);
  }
}

function parseList(text: string): string[] | null {
  try {
    const list = JSON.parse(text);
    return Array.isArray(list) ? list : null;
  } catch {
    return null;
  }
}
