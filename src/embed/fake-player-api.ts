import { PubSub } from '../base/events/pub-sub';
import type { PlayerApi, PlayerMethod } from './embed-player-api';

/** Stands in for a player in tests. */
export class FakePlayerApi {
  readonly events = new PubSub();
  /** The arguments of each call of `handleExternalCall`, oldest first. */
  readonly calls: unknown[][] = [];
  isReady = true;
  readonly api: PlayerApi;

  constructor(methods: Record<string, PlayerMethod>) {
    this.api = {
      ...methods,
      addEventListener: (event, listener) => this.events.subscribe(event, listener as PlayerMethod),
      removeEventListener: (event, listener) => this.events.unsubscribe(event, listener as PlayerMethod),
      destroy: () => {},
      getLastError: () => undefined,
      getPlayerType: () => 'html5',
      getCurrentVideoConfig: () => undefined,
      loadNewVideoConfig: () => {},
      isReady: () => this.isReady,
      getApiInterface: () => Object.keys(methods),
      handleExternalCall: (name, args, origin) => {
        this.calls.push([name, ...(args as unknown[]), origin]);
        return methods[name as string](...(args as unknown[]));
      },
    };
  }
}

/** Stands in for the page around the frame: records the frame's messages, and sends messages to it. */
export class FakeParentPage {
  readonly received: { message: Record<string, unknown>; origin: string }[] = [];
  readonly window: Window;

  constructor(readonly origin = 'https://host.example') {
    const frame = document.createElement('iframe');
    document.body.append(frame);
    this.window = frame.contentWindow!;
    this.window.postMessage = (text: string, target: unknown) => {
      this.received.push({ message: JSON.parse(text), origin: target as string });
    };
  }

  post(message: unknown, origin = this.origin, source = this.window): void {
    const data = typeof message === 'string' ? message : JSON.stringify(message);
    window.dispatchEvent(new MessageEvent('message', { data, origin, source }));
  }

  /** Returns the messages that have arrived since the last call. */
  take(): Record<string, unknown>[] {
    return this.received.splice(0).map(({ message }) => message);
  }
}
