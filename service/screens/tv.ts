import type { Catalogue } from '../catalogue';
import type { ChannelSession } from './channel-session';
import { TvPlayer } from './tv-player';

interface Device {
  id: string;
  name: string;
  app: string;
  type: 'DIVANIX_SCREEN' | 'REMOTE_CONTROL';
}

/** How long a slow TV takes to open its app, in milliseconds. */
const OPENING_MS = 4000;

/** A TV with the service's app, and the remote controls that are connected to it. */
export class Tv {
  readonly screenId: string;
  readonly token: string;
  /** Codes that pair a remote control with this TV: the one on its screen, and those it was launched with. */
  readonly pairingCodes: Set<string>;
  private isOn = true;
  /** Whether the TV is connected to the pairing server. If it isn't, commands wait. */
  private isReached = true;
  private waitingCommands: [name: string, params: Record<string, string>][] = [];
  private readonly remotes = new Map<ChannelSession, Device>();
  private readonly player: TvPlayer;

  constructor(
    catalogue: Catalogue,
    /** The TV's name in addresses. */
    readonly key: string,
    readonly name: string,
    /** Whether the TV opens its app late, and plays an ad before each video. */
    private readonly isSlow = false,
  ) {
    this.screenId = `screen-${key}`;
    this.token = `token-of-${key}`;
    this.pairingCodes = new Set([`code-${key}`]);
    this.player = new TvPlayer(catalogue, (action, params) => this.isReached && this.tellAll(action, params), isSlow);
  }

  get isOnline(): boolean {
    return this.isOn;
  }

  /** Whether remote controls find the TV in their session. */
  private get isInSession(): boolean {
    return this.isOn && this.isReached;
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

  /** Another device in the network starts the TV's app, which then accepts this code. */
  launch(pairingCode: string): void {
    this.switchPower(true);
    this.pairingCodes.add(pairingCode);
  }

  /** Carries out a command of a remote control. */
  command(name: string, params: Record<string, string>): void {
    if (this.isReached) this.press(name, params);
    else this.waitingCommands.push([name, params]);
  }

  /** Carries out a command of the TV's own buttons. */
  press(name: string, params: Record<string, string>): void {
    if (this.isOn) this.player.handle(name, params);
  }

  /** Prepares the TV for a remote control that is about to join, and names what to play. */
  open(): void {
    if (!this.isSlow || this.remotes.size) return;
    this.isReached = false;
    setTimeout(() => {
      this.setReachable(true);
      for (const session of this.remotes.keys()) this.greet(session);
    }, OPENING_MS).unref();
  }

  /** Cuts the TV off from the pairing server, or connects it again. In between, it plays on. */
  setReachable(isReachable: boolean): void {
    this.isReached = isReachable;
    if (!isReachable) {
      this.tellAll('divanixScreenDisconnected');
      return;
    }
    this.tellAll('divanixStatus', this.describeDevices());
    for (const [name, params] of this.waitingCommands.splice(0)) this.press(name, params);
  }

  /** Takes the TV's connection away for some time. */
  loseConnection(ms: number): void {
    this.setReachable(false);
    setTimeout(() => this.setReachable(true), ms).unref();
  }

  join(session: ChannelSession, id: string, name: string, app: string): void {
    const device: Device = { id, name, app, type: 'REMOTE_CONTROL' };
    this.tellAll('remoteConnected', { device: JSON.stringify(device) });
    this.remotes.set(session, device);
    session.send('divanixStatus', this.describeDevices());
    this.greet(session);
  }

  private greet(session: ChannelSession): void {
    if (this.isInSession) this.player.greet((action, params) => session.send(action, ...(params ? [params] : [])));
  }

  leave(session: ChannelSession): void {
    const device = this.remotes.get(session);
    this.remotes.delete(session);
    this.tellAll('remoteDisconnected', { device: JSON.stringify(device) });
  }

  private describeDevices(): Record<string, string> {
    const screen: Device = { id: this.screenId, name: this.name, app: 'zuvio-tv', type: 'DIVANIX_SCREEN' };
    return { devices: JSON.stringify([...(this.isInSession ? [screen] : []), ...this.remotes.values()]) };
  }

  private tellAll(action: string, params?: Record<string, string>): void {
    for (const session of this.remotes.keys()) session.send(action, ...(params ? [params] : []));
  }
}
