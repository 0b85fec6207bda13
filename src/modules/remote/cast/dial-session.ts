import { buildQueryString } from '../../../base/net/query-strings';
import { OneShotTimer } from '../../../base/timing/timers';
import { makeClientNonce } from '../../../base/values/nonces';
import { isStagingServer } from '../client/stored-session';
import type { LaunchParams } from '../launch-params';
import type { ScreenService } from '../screens/screen-service';
import { type CastReceiver, type DialLaunchRequest, type DialLaunchResponse, getCastPlatform } from './cast-platform';
import { LaunchedSession } from './launched-session';

type Respond = (response: DialLaunchResponse) => void;

/** Milliseconds that a launch waits at most for the video with which the app should start. */
const PARAMS_TIMEOUT = 100;

/**
 * A session with a device in the local network. Its app is started with a code, by which the pairing server then finds
 * the screen.
 */
export class DialSession extends LaunchedSession {
  protected readonly texts = { death: 'DIAL session died.', stopFailure: 'Failed to stop DIAL device.' };
  private launchParams: LaunchParams | null = null;
  /** Answers the platform's launch request. */
  private respond: Respond | undefined;
  private readonly launchTimer = this.registerDisposable(new OneShotTimer(() => this.launch(), PARAMS_TIMEOUT));
  private cancelPairing: (() => void) | undefined;

  constructor(
    screenService: ScreenService,
    receiver: CastReceiver,
    private readonly theme: string,
  ) {
    super(screenService, receiver, 'DialSession');
  }

  launchWithParams(params: LaunchParams | null): void {
    this.launchParams = params;
    this.launchTimer.fireTimerIfPending();
  }

  /** Prepares the launch of the app. If the app is already running, joins it instead. */
  answerLaunchRequest({ appState, extraData }: DialLaunchRequest, respond: Respond): void {
    this.cancelSearch();
    this.respond = respond;
    if (appState === getCastPlatform()?.DialAppState.RUNNING) this.joinRunningApp(extraData?.screenId);
    else this.prepareLaunch();
  }

  private joinRunningApp(screenId: string | undefined): void {
    const { respond, receiver } = this;
    /** Whether the launch is still wanted. False if the viewer has stopped the device since. */
    const isStillWanted = () => respond === this.respond;
    this.screenService.getAutomaticScreenByIds(
      receiver.label,
      screenId,
      receiver.friendlyName,
      (screen) => {
        if (!isStillWanted()) return;
        if (screen?.token) {
          this.answer(false);
          this.setSessionScreen(screen);
        } else {
          this.prepareLaunch();
        }
      },
      (error) => {
        this.info(`Failed to get DIAL screen: ${error.message}`);
        if (isStillWanted()) this.prepareLaunch();
      },
    );
  }

  private prepareLaunch(): void {
    if (this.launchParams) this.launch();
    else this.launchTimer.start();
  }

  private launch(): void {
    const pairingCode = makeClientNonce();
    const { launchParams, receiver, theme } = this;
    const video = launchParams && { v: launchParams.videoId, t: String(launchParams.currentTime ?? 0) };
    this.answer(
      true,
      buildQueryString({ pairingCode, theme, ...video, ...(isStagingServer() && { env_useStageQrx: '1' }) }),
    );
    this.cancelPairing = this.screenService.getDialScreenByPairingCode(
      pairingCode,
      receiver.label,
      receiver.friendlyName,
      (screen) => this.setSessionScreen(screen),
      (error) => this.failSession(error.message),
    );
  }

  private answer(doLaunch: boolean, launchData?: string): void {
    const { respond } = this;
    this.respond = undefined;
    if (respond) respond(new (getCastPlatform()!.DialLaunchResponse)(doLaunch, launchData));
  }

  protected cancelSearch(): void {
    this.launchTimer.stop();
    this.cancelPairing?.();
    this.answer(false);
  }
}
