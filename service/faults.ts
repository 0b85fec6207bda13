import type { Answer } from './answers';
import type { ReceivedRequest, RequestKind } from './received-request';

/** One way in which the service misbehaves. The fields up to `sq` choose the requests: all that are set must match. */
export interface Fault {
  kind?: RequestKind;
  itag?: string;
  host?: string;
  method?: string;
  /** End of the requested path, without the query. */
  file?: string;
  /** Number of a live segment. */
  sq?: number;
  /** How many requests are hit. If this isn't set, all are, until the faults are cleared. */
  count?: number;

  status?: number;
  delayMs?: number;
  bytesPerSecond?: number;
  /** Closes the connection after this many bytes of the body, although the headers promise all of it. */
  cutAfterBytes?: number;
  noAnswer?: boolean;
  /** Redirects to this origin as busy media servers do: the body of the answer is the new address. */
  redirectToOrigin?: string;
  /** Leaves out the headers that let pages of other origins read the answer. */
  isUnreadable?: boolean;
  /** Changes the answer before it is sent. */
  change?(answer: Answer): Answer;
}

export class FaultList {
  private faults: Fault[] = [];

  add(fault: Fault): void {
    this.faults.push({ ...fault });
  }

  clear(): void {
    this.faults = [];
  }

  /** Returns the first fault that matches the request, and counts it as used once. */
  take(request: ReceivedRequest): Fault | undefined {
    const fault = this.faults.find((candidate) => candidate.count !== 0 && fits(candidate, request));
    if (fault?.count) fault.count--;
    return fault;
  }
}

function fits({ kind, itag, host, sq, method, file = '' }: Fault, request: ReceivedRequest): boolean {
  return (
    (kind === undefined || kind === request.kind) &&
    (itag === undefined || itag === request.url.searchParams.get('itag')) &&
    (host === undefined || host === request.url.host) &&
    (sq === undefined || String(sq) === request.url.searchParams.get('sq')) &&
    (method === undefined || method === request.method) &&
    request.url.pathname.endsWith(file)
  );
}
