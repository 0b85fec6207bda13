import type { Answer } from './answers';
import type { ReceivedRequest, RequestKind } from './received-request';

/** Tells the service to misbehave. A request is hit when everything that the first group names fits it. */
export interface Fault {
  kind?: RequestKind;
  itag?: string;
  host?: string;
  method?: string;
  /** How the address ends, without its query. */
  file?: string;
  /** Number of a live segment. */
  sq?: number;
  /** How many requests are hit; without it all are, until the faults are cleared. */
  count?: number;

  status?: number;
  delayMs?: number;
  bytesPerSecond?: number;
  /** Ends the connection after so many bytes of the body, although the headers promise all of it. */
  cutAfterBytes?: number;
  noAnswer?: boolean;
  /** Answers with a text that names the same address on this origin, as busy media servers do. */
  redirectToOrigin?: string;
  /** Leaves out what lets pages of other origins read the answer. */
  isUnreadable?: boolean;
  /** Makes another answer of the service's own. */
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

  /** The first fault that fits the request; it is used up once. */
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
