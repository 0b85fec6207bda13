/*
 * Replaces the network side of a connection in tests. Commands end up in `sent`, while the
 * player's state is kept in a real context, which the proxies from `makeProxy` read as a copy,
 * change and write back. A test publishes events on this object to drive those proxies.
 */
import { EventPublisher } from '../../../base/events/event-publisher';
import type { PlatformSession } from '../cast/cast-platform';
import { type ConnectionEvents, type DivanixConnection, ProxyState } from './divanix-connection';
import { RemotePlayerContext, type RemotePlayerContextData, RemotePlayerState } from './remote-player-context';
import { RemotePlayerProxy } from './remote-player-proxy';

/** For tests: a connection to a screen that plays the video "v" and does nothing by itself. */
export class FakeConnection extends EventPublisher<ConnectionEvents> {
  sent: [command: string, params?: unknown][] = [];
  context = new RemotePlayerContext({ videoId: 'v', playerState: RemotePlayerState.Playing });

  constructor(private readonly state = ProxyState.Connected) {
    super();
  }

  getProxyState = () => this.state;
  getPlayerContextData = () => this.context.serialize();
  setPlayerContextData = (data: RemotePlayerContextData) => this.context.reset(data);
  /**
   * Leaves out missing params, so a plain command is recorded as `['pause']` and not as a pair
   * with undefined.
   */
  sendMessage = (command: string, params?: unknown) => this.sent.push([command, ...(params ? [params] : [])] as never);

  makeProxy(session?: PlatformSession): RemotePlayerProxy {
    return new RemotePlayerProxy(this as unknown as DivanixConnection, true, session);
  }

  /** Simulates a report from the screen. */
  report(changes: Partial<RemotePlayerContextData>): void {
    // The new time stamp makes the position count from now. It comes first, so `changes` can
    // override it.
    this.context.update({ playerTimeAt: Date.now(), ...changes });
    this.publish('remotePlayerChange');
  }
}
