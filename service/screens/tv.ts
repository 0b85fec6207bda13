import type { Catalogue } from '../catalogue';
import type { ChannelSession } from './channel-session';
import { TvPlayer } from './tv-player';

interface Device {
  id: string;
  name: string;
  app: string;
  type: 'DIVANIX_SCREEN' | 'REMOTE_CONTROL';
}

/** A TV with the service's app, and the remote controls that are connected to it. */
export class Tv {
  readonly screenId: string;
  readonly token: string;
  /** Codes that pair a remote control with this TV: the one on its screen, and those it was launched with. */
  readonly pairingCodes: Set<string>;
  private isOn = true;
  /** The commands that wait until the TV reaches the pairing server again. Undefined while it does. */
  private waiting: [name: string, params: Record<string, string>][] | undefined;
  private readonly remotes = new Map<ChannelSession, Device>();
  private readonly player: TvPlayer;

  constructor(
    catalogue: Catalogue,
    /** The TV's name in addresses. */
    readonly key: string,
    readonly name: string,
  ) {
    this.screenId = `screen-${key}`;
    this.token = `token-of-${key}`;
    this.pairingCodes = new Set([`code-${key}`]);
    this.player = new TvPlayer(catalogue, (action, params) => {
      if (!this.waiting) this.tellAll(action, params);
    });
  }

  get isOnline(): boolean {
    return this.isOn;
  }

  /** Returns the TV in the form in which browsers receive and store it. */
  describe() {
    return { name: this.name, screenId: this.screenId, divanixToken: this.token };
  }

  getStatus() {
    return { isOn: this.isOn, remotes: [...this.remotes.values()].map(({ name }) => name), ...this.player.getStatus() };
  }

  switchPower(isOn: boolean): void {
    if (isOn === this.isOn) return;
    this.isOn = isOn;
    if (isOn) {
      this.tellAll('divanixStatus', this.describeDevices());
    } else {
      this.player.stop();
      this.tellAll('divanixScreenDisconnected');
    }
  }

  /** Cuts the TV off from the pairing server, or connects it again. In between, it plays on. */
  setReachable(isReachable: boolean): void {
    const commands = this.waiting ?? [];
    this.waiting = isReachable ? undefined : commands;
    if (!isReachable) {
      this.tellAll('divanixScreenDisconnected');
      return;
    }
    this.tellAll('divanixStatus', this.describeDevices());
    for (const [name, params] of commands) this.command(name, params);
  }

  /** Another device in the network starts the TV's app, which then accepts this code. */
  launch(pairingCode: string): void {
    this.switchPower(true);
    this.pairingCodes.add(pairingCode);
  }

  command(name: string, params: Record<string, string>): void {
    if (this.waiting) this.waiting.push([name, params]);
    else if (this.isOn) this.player.handle(name, params);
  }

  join(session: ChannelSession, id: string, name: string, app: string): void {
    const device: Device = { id, name, app, type: 'REMOTE_CONTROL' };
    this.tellAll('remoteConnected', { device: JSON.stringify(device) });
    this.remotes.set(session, device);
    session.send('divanixStatus', this.describeDevices());
    if (this.isPresent()) this.player.greet((action, params) => session.send(action, ...(params ? [params] : [])));
  }

  leave(session: ChannelSession): void {
    const device = this.remotes.get(session);
    this.remotes.delete(session);
    this.tellAll('remoteDisconnected', { device: JSON.stringify(device) });
  }

  private isPresent(): boolean {
    return this.isOn && !this.waiting;
  }

  private describeDevices(): Record<string, string> {
    const screen: Device = { id: this.screenId, name: this.name, app: 'zuvio-tv', type: 'DIVANIX_SCREEN' };
    return { devices: JSON.stringify([...(this.isPresent() ? [screen] : []), ...this.remotes.values()]) };
  }

  private tellAll(action: string, params?: Record<string, string>): void {
    for (const session of this.remotes.keys()) session.send(action, ...(params ? [params] : []));
  }
}
