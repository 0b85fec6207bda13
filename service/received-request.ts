import type { IncomingHttpHeaders } from 'node:http';

export type RequestKind =
  | 'ad'
  | 'annotations'
  | 'embed'
  | 'script'
  | 'videoinfo'
  | 'manifest'
  | 'media'
  | 'image'
  | 'report'
  | 'action'
  | 'list'
  | 'captions'
  | 'pairing'
  | 'channel'
  | 'page'
  | 'unknown';

export interface ReceivedRequest {
  kind: RequestKind;
  method: string;
  /** The requested address, with the host name and port that the client used. */
  url: URL;
  headers: IncomingHttpHeaders;
  body: string;
  receivedAt: number;
  /** Status of the answer; 0 as long as there is none. */
  status: number;
}
