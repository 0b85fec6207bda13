import { OneShotTimer } from '../../../base/timing/timers';
import type { LaunchParams } from '../launch-params';
import type { RemoteScreen } from '../screens/remote-screen';
import type { ScreenService } from '../screens/screen-service';
import type { CastReceiver, PlatformSession } from './cast-platform';
import { LaunchedSession } from './launched-session';

/** Namespace of the JSON messages between the app on the device and its senders. Their form is {type, data}. */
const NAMESPACE = 'urn:x-cast:com.norbix.zuvio.qrx';
const STATUS_REQUEST = 'getQrxSessionStatus';
const STATUS = 'qrxSessionStatus';

const STATUS_TIMEOUT = 120_000;
/**
 * Milliseconds between searches for the screen. The pairing server may know it only a little after the app has reported
 * its id.
 */
const LOOKUP_INTERVAL = 300;
const MAX_RETRIES = 5;

/** A session with a device of the cast platform. The app on the device reports which screen it is. */
export class CastSession extends LaunchedSession {
  protected readonly texts = {
    death: 'Cast session died.',
    stopFailure: 'Failed to stop receiver app.',
    stopWithoutSession: 'Stopping cast device witout session.',
  };
  /** Id of the screen that is being searched or was found. */
  private screenId = '';
  private retriesLeft = 0;
  private readonly statusTimer = this.registerDisposable(new OneShotTimer(() => this.findScreen(), STATUS_TIMEOUT));
  private readonly lookupTimer = this.registerDisposable(new OneShotTimer(() => this.lookUp(), LOOKUP_INTERVAL));

  constructor(screenService: ScreenService, receiver: CastReceiver) {
    super(screenService, receiver, 'CastSession');
    this.statusTimer.start();
  }

  override getPlatformSession(): PlatformSession | null {
    return this.platformSession;
  }

  /** Does nothing, because the platform itself shows what runs on the device. */
  override setReceiverStatus(): void {}

  /** Does nothing: the screen gets the video through the connection to it. */
  launchWithParams(params: LaunchParams | null): void {
    this.info(`launchWithParams no-op for Cast: ${JSON.stringify(params)}`);
  }

  protected override attach(session: PlatformSession): void {
    super.attach(session);
    session.addMessageListener(NAMESPACE, this.onMessage);
    session.sendMessage(
      NAMESPACE,
      { type: STATUS_REQUEST },
      () => {},
      () => this.info(`Failed to send message: ${STATUS_REQUEST}.`),
    );
  }

  protected override detach(session: PlatformSession): void {
    super.detach(session);
    session.removeMessageListener(NAMESPACE, this.onMessage);
  }

  private readonly onMessage = (_namespace: string, text: string): void => {
    if (this.isDisposed()) return;
    const message = parseMessage(text);
    if (!message) this.info(text ? 'Unable to parse message.' : 'No data in message.');
    else if (message.type === STATUS) this.findScreen(message.data?.screenId);
    else this.info(`Unknown zuvio message: ${message.type}`);
  };

  private findScreen(screenId?: string): void {
    this.statusTimer.stop();
    if (!screenId) {
      this.failSession('Waiting for session status timed out.');
    } else if (screenId !== this.screenId) {
      this.screenId = screenId;
      this.retriesLeft = MAX_RETRIES;
      this.lookUp();
    }
  }

  private lookUp(): void {
    const { screenId, receiver } = this;
    /**
     * Whether the result of the search still matters. False if the device has reported another id since, or was stopped
     * by the viewer.
     */
    const isStillWanted = () => screenId === this.screenId;
    this.screenService.getAutomaticScreenByIds(
      receiver.label,
      screenId,
      receiver.friendlyName,
      (screen) => {
        if (isStillWanted()) this.onLookup(screen);
      },
      (error) => {
        if (isStillWanted()) this.failSession(error.message);
      },
    );
  }

  private onLookup(screen: RemoteScreen | null): void {
    if (screen) {
      this.setSessionScreen(screen);
    } else if (this.retriesLeft < 0) {
      this.failSession('Unable to fetch screen.');
    } else {
      this.info(`Screen ${this.screenId} appears to be offline. ${this.retriesLeft} retries left.`);
      this.retriesLeft--;
      this.lookupTimer.start();
    }
  }

  protected cancelSearch(): void {
    this.statusTimer.stop();
    this.lookupTimer.stop();
    this.screenId = '';
  }
}

function parseMessage(text: string): { type?: string; data?: { screenId?: string } } | null {
  try {
    const message = JSON.parse(text);
    return typeof message === 'object' ? message : null;
  } catch {
    return null;
  }
}
