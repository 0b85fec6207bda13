import { vi } from 'vitest';

/** A request of a channel. The test answers it. */
export class ChannelRequest extends EventTarget {
  readyState = 1;
  status = 0;
  responseText = '';
  method = '';
  url = new URL(location.href);
  body: string | undefined;
  isAborted = false;
  onreadystatechange: (() => void) | undefined;

  open(method: string, url: string) {
    this.method = method;
    this.url = new URL(url, location.href);
  }
  setRequestHeader() {}
  send(body?: string) {
    this.body = body;
    FakeChannelServer.requests.push(this);
  }
  abort() {
    this.isAborted = true;
  }

  get(name: string) {
    return this.url.searchParams.get(name);
  }
  write(text: string) {
    Object.assign(this, { readyState: 3, status: 200, responseText: this.responseText + text });
    this.onreadystatechange?.();
  }
  writeFrame(content: unknown) {
    const text = JSON.stringify(content);
    this.write(`${text.length}\n${text}`);
  }
  end(status = 200, text = this.responseText) {
    Object.assign(this, { readyState: 4, status, responseText: text });
    this.onreadystatechange?.();
  }
}

/** Replaces the pairing server's channel in tests. It needs fake timers. */
export class FakeChannelServer {
  static requests: ChannelRequest[] = [];
  private lastArrayId = 0;

  constructor() {
    FakeChannelServer.requests = [];
    vi.stubGlobal('XMLHttpRequest', ChannelRequest);
  }

  get last(): ChannelRequest {
    return FakeChannelServer.requests[FakeChannelServer.requests.length - 1];
  }

  /** The latest request on which the server can write messages. */
  get backChannel(): ChannelRequest {
    return FakeChannelServer.requests.filter((request) => request.get('RID') === 'rpc').pop()!;
  }

  /** Lets a newly connected channel pass its test and open. */
  open(sessionId = 'session'): void {
    this.last.end(200, '["",""]');
    this.last.write('11111');
    this.bind(sessionId);
  }

  bind(sessionId = 'session', version: number | null = 8): void {
    const bind = this.last;
    this.lastArrayId = 1;
    bind.writeFrame([
      [0, ['c', sessionId, '', version]],
      [1, ['S', 'server-session']],
    ]);
    bind.end();
    vi.advanceTimersByTime(0);
  }

  /** Answers the commands that have been sent. */
  acknowledge(): void {
    vi.advanceTimersByTime(0);
    this.last.writeFrame([1, this.lastArrayId, 0]);
    this.last.end();
  }

  tell(action: string, params?: Record<string, string>): void {
    this.backChannel.writeFrame([[++this.lastArrayId, params ? [action, params] : [action]]]);
  }
}
