/*
 * Looks up one pairing code again and again until the server knows it, then publishes the finished
 * screen, or a failure. A 404 counts as "not registered yet" and leads to a wait from the list of
 * delays before the next attempt; another status, a timeout or the end of that list gives up. A
 * request and a timer are never pending together, and stopping or disposing clears whichever there
 * is.
 */
import { EventPublisher } from '../../../base/events/event-publisher';
import { OneShotTimer } from '../../../base/timing/timers';
import type { PairingServerApi } from './pairing-server-api';
import { RemoteScreen } from './remote-screen';

export type DialPairingEvents = {
  pairingComplete: [screen: RemoteScreen];
  pairingFailed: [error: Error];
};

/** Milliseconds between the attempts while the TV's app starts. */
const delays = [2000, 2000, 1000, 1000, 1000, 2000, 2000, 5000, 5000, 10_000];

/** Asks for a screen until the app that was just launched on a TV has registered its code. */
export class DialPairingPoller extends EventPublisher<DialPairingEvents> {
  private retryIndex = 0;
  private request: XMLHttpRequest | undefined;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.start()));

  constructor(
    private readonly api: PairingServerApi,
    private readonly pairingCode: string,
    private readonly dialId: string,
    private readonly name: string,
  ) {
    super();
    this.addDisposeCallback(() => this.stop());
  }

  start(): void {
    if (this.request || this.timer.isActive()) return;
    this.request = this.api.getScreenByCode(
      this.pairingCode,
      (record) => {
        this.request = undefined;
        const { dialId, name } = this;
        this.publish('pairingComplete', new RemoteScreen({ ...record, dialId, name }));
      },
      (status) => this.onError(status),
      () => this.fail('Server not responding'),
    );
  }

  stop(): void {
    const { request } = this;
    // Cleared before the abort, so that an error reported by the abort finds no request and can't
    // start the timer again.
    this.request = undefined;
    request?.abort();
    this.timer.stop();
  }

  private onError(status: number): void {
    // Ignores the error of a request that was stopped.
    if (!this.request) return;
    // Ten waits allow eleven attempts: the 404 of the eleventh reads index 10, gets undefined, and
    // ends the polling after 31 seconds of waiting.
    const delay = delays[this.retryIndex++];
    if (status !== 404) this.fail(`Server error ${status}`);
    else if (delay === undefined) this.fail('DIAL polling timed out');
    else {
      this.request = undefined;
      this.timer.start(delay);
    }
  }

  private fail(message: string): void {
    this.request = undefined;
    this.publish('pairingFailed', new Error(message));
  }
}
