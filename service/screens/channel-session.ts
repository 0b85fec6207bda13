import { randomUUID } from 'node:crypto';
import type { LiveBody } from '../answers';

/** Milliseconds after which a session ends if its remote control keeps no request open. */
const PATIENCE = 60_000;
const NOOP_INTERVAL = 30_000;

interface BackChannel {
  write(text: string): void;
  end(): void;
  endsAfterEach: boolean;
}

/** Holds the messages for one remote control until a request fetches them. */
export class ChannelSession {
  readonly id = randomUUID();
  private arrays: [id: number, payload: unknown[]][] = [];
  private nextArrayId = 0;
  private nextMapId = 0;
  private backChannel: BackChannel | undefined;
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly onLost: () => void) {
    this.waitForBackChannel();
  }

  /** Returns the answer that opens the session. */
  open(): string {
    this.send('c', this.id, '', 8);
    this.send('S', `server-${this.id}`);
    return frame(this.arrays.splice(0));
  }

  send(...payload: unknown[]): void {
    this.arrays.push([this.nextArrayId++, payload]);
    if (this.backChannel) this.write(this.backChannel, this.arrays.slice(-1));
  }

  /** Makes the body of a long answer, to which all messages after `lastArrayId` are written. */
  makeBackChannel(lastArrayId: number, endsAfterEach: boolean): LiveBody {
    return (write, end) => {
      const backChannel = { write, end, endsAfterEach };
      this.backChannel?.end();
      this.backChannel = backChannel;
      clearInterval(this.timer);
      this.timer = setInterval(() => this.send('noop'), NOOP_INTERVAL).unref();
      this.arrays = this.arrays.filter(([id]) => id > lastArrayId);
      if (this.arrays.length) this.write(backChannel, this.arrays);
      return () => {
        if (this.backChannel !== backChannel) return;
        this.backChannel = undefined;
        this.waitForBackChannel();
      };
    };
  }

  private write(backChannel: BackChannel, arrays: unknown[]): void {
    backChannel.write(frame(arrays));
    if (!backChannel.endsAfterEach) return;
    backChannel.end();
    // Later messages wait for the next request: this answer has ended, although its connection is still open.
    this.backChannel = undefined;
    this.waitForBackChannel();
  }

  private waitForBackChannel(): void {
    clearInterval(this.timer);
    this.timer = setTimeout(this.onLost, PATIENCE).unref();
  }

  /**
   * Reads the messages from a body such as "count=1&ofs=4&req0__sc=play". Leaves out those that are sent again because
   * the answer was lost.
   */
  readMaps(body: string): Record<string, string>[] {
    const fields = new URLSearchParams(body);
    const offset = Number(fields.get('ofs'));
    const maps = Array.from(
      { length: Math.min(1000, Number(fields.get('count'))) },
      (): Record<string, string> => ({}),
    );
    for (const [name, value] of fields) {
      const [, i, key] = /^req(\d+)_(.+)$/.exec(name) ?? [];
      const map = maps[Number(i)];
      if (map && key) map[key] = value;
    }
    const news = maps.filter((_, i) => offset + i >= this.nextMapId);
    this.nextMapId = Math.max(this.nextMapId, offset + maps.length);
    return news;
  }

  /**
   * Returns whether a back channel (the long answer that carries messages) is open, and the number of the last message.
   */
  acknowledge(): string {
    return frame([this.backChannel ? 1 : 0, this.nextArrayId - 1, 0]);
  }

  end(): void {
    clearInterval(this.timer);
    this.backChannel?.end();
  }
}

function frame(content: unknown): string {
  const text = JSON.stringify(content);
  return `${text.length}\n${text}`;
}
