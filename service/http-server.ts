import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { type Answer, badRequest, sendAnswer } from './answers';
import type { Fault } from './faults';
import type { ReceivedRequest } from './received-request';

const maxBodyBytes = 4_000_000;

export interface ServerSettings {
  /** If this is 0 or missing, the server takes a free port. */
  port?: number;
  /** Key and certificate in PEM form. If they are set, the server uses https. */
  tls?: { key: string; cert: string };
  /** The origin that browsers use, if it isn't the server's own. */
  origin?: string;
}

/** Listens on the loopback address only. A request that fails doesn't stop it. */
export abstract class HttpServer {
  private readonly server: Server;

  /** Stays the same after `close`, so that the next `listen` takes the same port. */
  private port: number;

  constructor(private readonly settings: ServerSettings) {
    this.port = settings.port ?? 0;
    const handle = (request: IncomingMessage, response: ServerResponse) => {
      this.handle(request, response).catch((error) => {
        console.error(`${request.method} ${request.url}:`, error);
        response.destroy();
      });
    };
    this.server = settings.tls ? createSecureServer(settings.tls, handle) : createServer(handle);
  }

  get origin(): string {
    return this.settings.origin ?? `${this.scheme}://localhost:${this.port}`;
  }

  /** Host and port on which the server listens. */
  get address(): string {
    return `127.0.0.1:${this.port}`;
  }

  listen(): Promise<void> {
    return new Promise((resolve, reject) => {
      this.server.once('error', reject);
      this.server.listen(this.port, '127.0.0.1', () => {
        this.port = (this.server.address() as AddressInfo).port;
        resolve();
      });
    });
  }

  close(): Promise<void> {
    return new Promise((resolve) => {
      this.server.close(() => resolve());
      this.server.closeAllConnections();
    });
  }

  abstract answer(request: ReceivedRequest): { answer: Answer; fault?: Fault };

  private get scheme(): string {
    return this.settings.tls ? 'https' : 'http';
  }

  private async handle(message: IncomingMessage, response: ServerResponse): Promise<void> {
    const request: ReceivedRequest = {
      kind: 'unknown',
      method: message.method ?? 'GET',
      url: new URL(`${this.scheme}://localhost`),
      headers: message.headers,
      body: '',
      receivedAt: Date.now(),
      status: 0,
    };
    const url = parseUrl(`${this.scheme}://${message.headers.host ?? 'localhost'}${message.url}`);
    const body = await readBody(message);
    if (!url || body === undefined) return sendAnswer(response, request, badRequest);
    const { answer, fault } = this.answer(Object.assign(request, { url, body }));
    return sendAnswer(response, request, answer, fault);
  }
}

function parseUrl(text: string): URL | undefined {
  try {
    return new URL(text);
  } catch {
    return undefined;
  }
}

async function readBody(message: IncomingMessage): Promise<string | undefined> {
  const blocks: Buffer[] = [];
  let length = 0;
  try {
    for await (const block of message) {
      length += block.length;
      if (length > maxBodyBytes) return undefined;
      blocks.push(block);
    }
  } catch {
    return undefined; // The client has disconnected.
  }
  return Buffer.concat(blocks).toString('utf8');
}
