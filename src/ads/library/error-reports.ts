import { sendImagePing } from '../../base/net/pings';
import { loadScriptOnce } from '../../base/net/script-loader';
import { adoptPageGlobal, getPageGlobal, setPageGlobal } from '../../base/page/page-globals';
import { ErrorPingUrlBuilder } from './error-ping-url';
import { getFrameAddresses } from './page-windows';
import type { PerformanceTimer } from './performance-timer';

export type ErrorMetadata = Record<string, unknown>;
type AddMetadata = (metadata: ErrorMetadata) => void;
/** Where an error occurred, as a number or a name. */
type ErrorContext = number | string;
/** Returns whether the error is handled. If it isn't, it is thrown again. */
type ErrorHandler = (context: ErrorContext, error: unknown, addMetadata?: AddMetadata) => boolean;

const GUARDED_CALL = 3;
const FAILED_REPORT = 217;
const MAX_MESSAGE_LENGTH = 512;
/** Share of the errors that are reported. */
const SAMPLE_RATE = 0.01;

/** Runs code whose errors must not reach the page. */
abstract class ErrorGuard {
  private addPageMetadata: AddMetadata | undefined;
  protected isHandled = true;

  constructor(private readonly timer?: PerformanceTimer) {}

  protected abstract handleError(...args: Parameters<ErrorHandler>): boolean;

  /** `addMetadata` is called for every report, to add information about the page. */
  setMetadataCallback(addMetadata: AddMetadata): void {
    this.addPageMetadata = addMetadata;
  }

  /** If `isHandled` is false, errors are thrown again after their report. */
  setHandledAnswer(isHandled: boolean): void {
    this.isHandled = isHandled;
  }

  /** Runs the callback and reports its error. Returns its result, or undefined after an error. */
  guardedCall<T>(
    context: ErrorContext,
    callback: () => T,
    addMetadata?: AddMetadata,
    handleError: ErrorHandler = (...args) => this.handleError(...args),
  ): T | undefined {
    const timing = this.timer?.start(String(context), GUARDED_CALL);
    try {
      const result = callback();
      this.timer?.end(timing);
      return result;
    } catch (error) {
      this.timer?.discard(timing);
      let { isHandled } = this;
      try {
        isHandled = handleError(context, error, addMetadata);
      } catch (failure) {
        this.handleError(FAILED_REPORT, failure);
      }
      if (!isHandled) throw error;
      return undefined;
    }
  }

  protected collectMetadata(addMetadata: AddMetadata | undefined): ErrorMetadata {
    const metadata: ErrorMetadata = {};
    for (const add of [this.addPageMetadata, addMetadata]) {
      try {
        add?.(metadata);
      } catch {
        // If information about the page can't be collected, the error is reported without it.
      }
    }
    return metadata;
  }
}

/** The address for pings. The name of a ping is appended to `path`. */
interface PingEndpoint {
  scheme: string;
  host: string;
  path: string;
}

/** Reports errors to the ad network, with their places in the code. */
export class AdPingErrorReporter extends ErrorGuard {
  constructor(
    private readonly endpoint: PingEndpoint,
    timer?: PerformanceTimer,
  ) {
    super(timer);
  }

  reportError(
    context: ErrorContext,
    error: unknown,
    sampleRate = SAMPLE_RATE,
    addMetadata?: AddMetadata,
    id = 'jserror',
  ): boolean {
    if (Math.random() >= sampleRate) return this.isHandled;
    const url = location.href;
    try {
      const { message, file, line } = describeError(error);
      const metadata = this.collectMetadata(addMetadata);
      this.send(id, { context }, { msg: message }, { file }, { line }, metadata, { top: getTopAddress() }, { url });
    } catch (failure) {
      this.reportFailure(context, failure, url);
    }
    return this.isHandled;
  }

  protected override handleError(context: ErrorContext, error: unknown, addMetadata?: AddMetadata): boolean {
    return this.reportError(context, error, undefined, addMetadata);
  }

  private reportFailure(rctx: ErrorContext, failure: unknown, url: string): void {
    try {
      this.send('jserror', { context: 'ecmserr', rctx }, { msg: String(failure) }, { url });
    } catch {
      // If even this report fails, nothing more can be done.
    }
  }

  /** Sends a report. If its address gets too long, the last parameters are shortened or left out. */
  private send(id: string, ...params: ErrorMetadata[]): void {
    const builder = new ErrorPingUrlBuilder({ allowsTruncation: true });
    for (const [index, param] of params.entries()) builder.add(index + 1, param);
    const { scheme, host, path } = this.endpoint;
    const url = builder.buildPingUrl(scheme, host, `${path}${id}&`);
    if (url) sendImagePing(url);
  }
}

/** Puts some of the errors into a global list, for a script of the ad network that reads them there. */
export class SampledErrorReporter extends ErrorGuard {
  /** `scriptHost`: the host of the script that reads the list. If it is empty, the script isn't loaded. */
  constructor(
    private readonly scriptHost: string,
    timer?: PerformanceTimer,
  ) {
    super(timer);
  }

  reportSampledError(
    context: ErrorContext,
    error: unknown,
    sampleRate = SAMPLE_RATE,
    addMetadata?: AddMetadata,
    id = 'jserror',
  ): boolean {
    if (Math.random() >= sampleRate) return this.isHandled;
    const meta = this.collectMetadata(addMetadata);
    adoptPageGlobal<unknown[]>('norbix_js_errors', () => []).push({ context, error, id, meta });
    if (this.scriptHost && !getPageGlobal('error_rep_loaded')) {
      loadScriptOnce(`https://${this.scriptHost}/sitead/js/err_rep.js`);
      setPageGlobal('error_rep_loaded', true);
    }
    return this.isHandled;
  }

  protected override handleError(context: ErrorContext, error: unknown, addMetadata?: AddMetadata): boolean {
    return this.reportSampledError(context, error, undefined, addMetadata);
  }
}

interface ErrorDescription {
  message: string;
  file?: string;
  line?: string;
}

/** Returns the error's text, and the innermost place in its stack that has a file name. */
function describeError(error: unknown): ErrorDescription {
  const { stack } = Object(error) as Partial<Error>;
  const [, file, line] = /(https?:\/\/[^\s/)]+\/[^\s:)]*):(\d+)(?::\d+)?\)?$/m.exec(stack ?? '') ?? [];
  return { message: String(error).slice(0, MAX_MESSAGE_LENGTH), file, line };
}

function getTopAddress(): string {
  return getFrameAddresses().pop() ?? '';
}
