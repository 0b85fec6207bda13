/*
 * Takes requests from the page to the simulated service and hands the answers to `fetch` or
 * `XMLHttpRequest`. Both use the same `RequestLine`, which waits for the way to the server, asks
 * the service, waits until the answer is due and lets the network carry the body in pieces. A
 * reader gets the headers first, then the data, then the end. The line also records media
 * requests, and shares idle connections among all requests to a host.
 */
import type { SimulatedClock } from '../clock';
import type { SimulatedNetwork } from '../network';
import type { ServiceAnswer, SimulatedService } from '../service';
import { Connections } from './connections';

/** One request that the player has sent for media or a manifest. Times are milliseconds. */
export interface SentRequest {
  url: URL;
  time: number;
  /**
   * NaN while the request is under way; `send` relies on this to tell whether it can still be
   * cancelled.
   */
  endTime: number;
  /**
   * Stays 0 until the whole answer has arrived, so a cancelled request keeps 0.
   */
  status: number;
  bytes: number;
  isCancelled: boolean;
}

/**
 * Called in this order; `onData` is left out if the body is empty. After a cancellation before the
 * transfer, none of them is called.
 */
interface AnswerReader {
  onHeaders(answer: ServiceAnswer): void;
  onData(data: Uint8Array, answer: ServiceAnswer): void;
  onEnd(answer: ServiceAnswer): void;
}

/** Carries the player's requests to the service, and the answers back. */
export class RequestLine {
  readonly sent: SentRequest[] = [];
  private readonly connections = new Connections();

  constructor(
    private readonly clock: SimulatedClock,
    private readonly network: SimulatedNetwork,
    private readonly service: SimulatedService,
  ) {}

  /** Returns a function that cancels the request. */
  send(address: string, reader: AnswerReader): () => void {
    const { clock, connections, network, service } = this;
    const url = new URL(address, 'https://www.zuvio.com');
    // Other requests, such as statistics, are answered with an empty 204 and don't appear in
    // `sent`.
    const isMedia = /^\/(videoplayback|api\/manifest)/.test(url.pathname);
    const request = { url, time: clock.now, endTime: Number.NaN, status: 0, bytes: 0, isCancelled: false };
    if (isMedia) this.sent.push(request);
    // Does nothing until the transfer begins; before that, `isCancelled` stops the request at its
    // next step.
    let cancelTransfer = () => {};
    const start = () => {
      if (request.isCancelled) return;
      const answer = isMedia ? service.answer(url, clock.now) : noContent(clock.now);
      // A time that isn't finite means no answer: the request stays open until it is cancelled.
      if (!Number.isFinite(answer.time)) return;
      clock.wait(answer.time - clock.now, () => {
        if (request.isCancelled) return;
        let position = 0;
        // An empty body is carried as one byte, so that it still passes through the network.
        // `onBytes` then finds no data to hand on.
        cancelTransfer = network.carry(Math.max(1, answer.body.length), {
          onStart: () => reader.onHeaders(answer),
          onBytes: (bytes) => {
            // A view into the answer's body, not a copy, so readers must not change it.
            const data = answer.body.subarray(position, position + bytes);
            position += bytes;
            request.bytes += bytes;
            if (data.length) reader.onData(data, answer);
          },
          onEnd: () => {
            request.status = answer.status;
            request.endTime = clock.now;
            // Released before the reader hears of the end, so that a request which it sends from
            // there can use this connection.
            connections.release(url.host);
            reader.onEnd(answer);
          },
        });
      });
    };
    // With a delay of 30 ms, the request arrives after 60 ms on a new connection and after 30 ms
    // on an idle one. The connection is taken now, so a second request at the same moment can't
    // have it too.
    clock.wait(network.delay * connections.take(url.host), start);
    return () => {
      // Cancelling a finished request changes nothing. A cancelled one doesn't release its
      // connection, so a later request may have to open another.
      if (!Number.isNaN(request.endTime)) return;
      request.isCancelled = true;
      request.endTime = clock.now;
      cancelTransfer();
    };
  }
}

const noContent = (time: number): ServiceAnswer => ({ status: 204, headers: {}, body: new Uint8Array(0), time });

/** Makes the page's `fetch`. Bodies can be read while they arrive. */
export function makeFetch(line: RequestLine) {
  return (address: string | Request): Promise<unknown> =>
    new Promise((resolve) => {
      // Data that has arrived but hasn't been read; null marks the end of the body.
      const blocks: (Uint8Array | null)[] = [];
      let wake: (() => void) | undefined;
      const add = (block: Uint8Array | null) => {
        blocks.push(block);
        wake?.();
      };
      const cancel = line.send(typeof address === 'string' ? address : address.url, {
        onHeaders: ({ status, headers }) => {
          const read = async () => {
            // `wake` holds a single waiting read, so reads must follow one another. The loop
            // checks again after waking.
            while (!blocks.length) await new Promise<void>((resolveBlock) => (wake = resolveBlock));
            const value = blocks.shift();
            return value ? { done: false, value } : { done: true, value: undefined };
          };
          const readAll = async () => {
            const all: Uint8Array[] = [];
            for (let block = await read(); !block.done; block = await read()) all.push(block.value!);
            return Buffer.concat(all);
          };
          resolve({
            ok: status >= 200 && status < 300,
            status,
            headers: { get: (name: string) => headers[name.toLowerCase()] ?? null },
            body: { getReader: () => ({ read, cancel: async () => cancel() }) },
            text: async () => (await readAll()).toString(),
            // An empty body, as in a 204, gives null instead of a syntax error.
            json: async () => JSON.parse((await readAll()).toString() || 'null'),
          });
        },
        onData: add,
        onEnd: () => add(null),
      });
    });
}

/** How long it takes to read a blob, in milliseconds: at least this long, and longer if it is large. */
const BLOB_MS = 5;
/**
 * A blob of 1,000,000 bytes takes 5 + 20 = 25 ms.
 */
const BLOB_BYTES_PER_MS = 50_000;

/** Answers as browsers give them to `XMLHttpRequest`, which the player reads later. */
export class SimulatedBlob {
  readonly size: number;

  constructor(
    private readonly data = new Uint8Array(0),
    private readonly clock?: SimulatedClock,
  ) {
    this.size = this.data.length;
  }

  arrayBuffer(): Promise<ArrayBufferLike> {
    const { buffer, byteLength, byteOffset } = this.data;
    // If the data fills its buffer, that buffer itself is returned without copying. Otherwise only
    // the part that belongs to the data is cut out.
    const copy = byteLength === buffer.byteLength ? buffer : buffer.slice(byteOffset, byteOffset + byteLength);
    return new Promise((resolve) => {
      // Without a clock, as for blobs that the page makes itself, nothing has to be waited for.
      if (this.clock) this.clock.wait(BLOB_MS + byteLength / BLOB_BYTES_PER_MS, () => resolve(copy));
      else resolve(copy);
    });
  }

  stream(): never {
    throw new Error('Memory is not reused here.');
  }
}

/** How often an `XMLHttpRequest` reports its progress, in milliseconds. */
const PROGRESS_MS = 50;

/**
 * Makes a class for one page, since the page calls the constructor without arguments and the clock
 * and line must come from here.
 */
export function makeXhrClass(clock: SimulatedClock, line: RequestLine) {
  return class SimulatedXhr extends EventTarget {
    readyState = 0;
    status = 0;
    response: unknown = null;
    responseText = '';
    responseType = '';
    responseURL = '';
    statusText = '';
    withCredentials = false;
    timeout = 0;
    onreadystatechange: (() => void) | null = null;
    onprogress: ((event: { timeStamp: number; loaded: number }) => void) | null = null;
    onload: ((event?: unknown) => void) | null = null;
    onerror: (() => void) | null = null;
    onloadend: (() => void) | null = null;
    private address = '';
    private loaded = 0;
    private reported = 0;
    /**
     * 0 if no report is planned.
     */
    private progressTimer = 0;
    private answer: ServiceAnswer | undefined;
    private cancel = () => {};

    open(_method: string, address: string): void {
      this.address = address;
      this.readyState = 1;
    }

    setRequestHeader(): void {}
    overrideMimeType(): void {}

    getResponseHeader(name: string): string | null {
      return this.answer?.headers[name.toLowerCase()] ?? null;
    }

    getAllResponseHeaders(): string {
      return Object.entries(this.answer?.headers ?? {})
        .map(([name, value]) => `${name}: ${value}\r\n`)
        .join('');
    }

    send(): void {
      this.cancel = line.send(this.address, {
        onHeaders: (answer) => {
          // Set before `move`, because the handlers read status and headers from within it.
          this.answer = answer;
          this.status = answer.status;
          this.responseURL = this.address;
          this.move(2);
        },
        onData: ({ length }) => {
          this.loaded += length;
          // The first data is reported at once. While a timer runs, later data only adds to
          // `loaded`.
          if (!this.progressTimer) this.reportProgress();
        },
        onEnd: ({ body }) => {
          // Otherwise a planned report could follow the end. The last progress is given in any
          // case, with the full size.
          clock.cancel(this.progressTimer);
          this.onprogress?.({ timeStamp: clock.now, loaded: this.loaded });
          if (this.responseType === 'blob') this.response = new SimulatedBlob(body as Uint8Array<ArrayBuffer>, clock);
          else if (this.responseType === 'arraybuffer') this.response = body.slice().buffer;
          else this.response = this.responseText = Buffer.from(body).toString();
          // The response is in place before state 4 is announced. Then come load and loadend, each
          // to the `on…` handler first and to the listeners after it.
          this.move(4);
          this.onload?.({ type: 'load', target: this });
          this.dispatchEvent(new Event('load'));
          this.onloadend?.();
          this.dispatchEvent(new Event('loadend'));
        },
      });
    }

    abort(): void {
      // No events follow, and `readyState` keeps its value.
      clock.cancel(this.progressTimer);
      this.cancel();
    }

    private reportProgress(): void {
      this.progressTimer = 0;
      // Data at 0 ms is reported at 0, and more at 20 ms is reported at 50. If nothing new has
      // come by 100, the timer isn't renewed, and the next data is again reported at once.
      if (this.loaded === this.reported) return;
      this.reported = this.loaded;
      this.progressTimer = clock.wait(PROGRESS_MS, () => this.reportProgress());
      this.onprogress?.({ timeStamp: clock.now, loaded: this.loaded });
    }

    private move(readyState: number): void {
      this.readyState = readyState;
      this.onreadystatechange?.();
      this.dispatchEvent(new Event('readystatechange'));
    }
  };
}
