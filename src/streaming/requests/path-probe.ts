/*
 * Times one request and turns its end into either a report or an error that isn't fatal. Success,
 * failure and timeout all lead to `handleEnd`, which judges by status and length alone, not by the
 * callback that was used.
 */
import { formatErrorDetails, PlaybackError } from '../../base/logging/error-with-details';
import { sendAjaxRequest } from '../../base/net/requests';
import { splitUrl } from '../../base/net/url-parts';
import { nowMs } from '../../base/page/page-clock';

const TIMEOUT_MS = 10_000;

/** Sends a request that only measures the connection to a host. Playback goes on even if that request fails. */
export class PathProbe {
  private sendTime = 0;

  constructor(
    private readonly url: string,
    /** Why the probe was sent. Appears in the report. */
    private readonly trigger: string,
    private readonly onResult: ((details: string) => void) | null,
    private readonly onError: (error: PlaybackError) => void,
  ) {}

  send(): void {
    const handleEnd = (request: XMLHttpRequest) => this.handleEnd(request);
    this.sendTime = nowMs();
    sendAjaxRequest(this.url, {
      format: 'RAW',
      responseType: 'arraybuffer',
      timeout: TIMEOUT_MS,
      onSuccess: handleEnd,
      onError: handleEnd,
      onTimedOut: handleEnd,
    });
  }

  private handleEnd({ status, response }: XMLHttpRequest): void {
    // A failed request has a null response, which counts as 0 bytes.
    const byteCount = (response as ArrayBuffer | null)?.byteLength ?? 0;
    const details = {
      rc: status,
      lb: byteCount,
      rt: ((nowMs() - this.sendTime) / 1000).toFixed(3),
      shost: splitUrl(this.url).host ?? '',
      trigger: this.trigger,
    };
    // Any body proves that the host was reached, so a 500 with 20 bytes is still a result. A 204
    // has no body by definition and passes, too, while an empty 200 is reported as an error.
    if (status === 204 || byteCount) this.onResult?.(formatErrorDetails(details));
    else this.onError(new PlaybackError('pathprobe.net', false, details));
  }
}
