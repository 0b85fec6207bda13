import { EventPublisher } from '../../../base/events/event-publisher';
import { writeDebugLog } from '../client/debug-log';
import type { LaunchParams } from '../launch-params';
import type { RemoteScreen } from '../screens/remote-screen';
import type { ScreenService } from '../screens/screen-service';
import { type CastReceiver, getCastPlatform, type PlatformSession } from './cast-platform';

export type ReceiverSessionEvents = {
  /** The session has found its screen. Null if the session has failed or ended. */
  sessionScreen: [screen: RemoteScreen | null];
};

/** Finds the screen of a device that the viewer has picked in the cast platform's list. */
export abstract class ReceiverSession extends EventPublisher<ReceiverSessionEvents> {
  screen: RemoteScreen | null = null;

  constructor(
    protected readonly screenService: ScreenService,
    readonly receiver: CastReceiver,
    private readonly logChannel: string,
  ) {
    super();
  }

  /** Tells the session what the device should play. Some kinds of sessions ignore that. */
  abstract launchWithParams(params: LaunchParams | null): void;
  abstract stop(): void;
  /** Called when the platform has started the app on the device. */
  setCastSession(_session: PlatformSession): void {}

  /**
   * Returns the platform's session, by which commands can be sent to the device. Returns null if the device takes no
   * commands from the platform.
   */
  getPlatformSession(): PlatformSession | null {
    return null;
  }

  protected setSessionScreen(screen: RemoteScreen): void {
    this.screen = screen;
    this.publish('sessionScreen', screen);
  }

  /** Ends the session. `reason`: text for the log; missing if the session has ended normally. */
  protected failSession(reason?: string): void {
    if (this.isDisposed()) return;
    if (reason) this.info(reason);
    this.screen = null;
    this.publish('sessionScreen', null);
  }

  protected info(text: string): void {
    writeDebugLog(this.logChannel, text);
  }

  /** Shows a text beside the device in the platform's list, with a button that ends the session. */
  setReceiverStatus(text: string): void {
    const platform = getCastPlatform();
    if (!platform) return;
    const { receiver } = this;
    receiver.displayStatus = text ? new platform.ReceiverDisplayStatus(text, []) : null;
    if (receiver.displayStatus) receiver.displayStatus.showStop = true;
    platform.setReceiverDisplayStatus(
      receiver,
      () => this.info(`Updated receiver status for ${receiver.friendlyName}: ${text}`),
      () => this.info(`Failed to update receiver status for: ${receiver.friendlyName}`),
    );
  }

  protected override releaseResources(): void {
    this.setReceiverStatus('');
    super.releaseResources();
  }
}
