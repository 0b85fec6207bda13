/*
 * Turns what the viewer picks and stops in the platform's list into one current session object,
 * and publishes events about availability, the device and its screen. `init` sets the platform up,
 * and the listeners are attached only once that has succeeded. A pick creates the session object;
 * the platform then delivers its own session to be attached to it, or asks what to launch. The
 * session object reports its screen, or the loss of it, through `sessionScreen`, which becomes the
 * event for the page. Until the controller is disposed, `session` changes only in
 * `replaceSession`, so the old object is disposed each time.
 */
import { EventPublisher } from '../../../base/events/event-publisher';
import { addDebugLogHandler, getDebugLogHandlers, writeDebugLog } from '../client/debug-log';
import type { LaunchParams } from '../launch-params';
import type { RemoteScreen } from '../screens/remote-screen';
import type { ScreenService } from '../screens/screen-service';
import {
  type CastError,
  type CastPlatform,
  type CastReceiver,
  type DialLaunchRequest,
  type DialLaunchResponse,
  getCastPlatform,
  type OnCastError,
  type PlatformSession,
} from './cast-platform';
import { CastSession } from './cast-session';
import { CustomReceivers } from './custom-receivers';
import { DialSession } from './dial-session';
import { ManualSession } from './manual-session';
import type { ReceiverSession } from './receiver-session';

export type CastControllerEvents = {
  'zv-remote-cast2-availability-change': [isAvailable: boolean];
  'zv-remote-cast2-receiver-selected': [receiver: CastReceiver];
  'zv-remote-cast2-receiver-resumed': [receiver: CastReceiver];
  /** The screen of the picked device; null when its session has ended. */
  'zv-remote-cast2-session-change': [screen: RemoteScreen | null];
};

/**
 * In milliseconds, so the platform gives a request 30 seconds. Running out of time isn't a
 * cancellation: `requestSession` then ends the current session.
 */
const PICKER_TIMEOUT = 30_000;
const DIAL_APP = 'Zuvio';

const log = (text: string) => writeDebugLog('Controller', text);
const logFailure = (text: string) => (error: CastError) => log(`${text}: ${JSON.stringify(error)}`);
const logLostReceivers = () => log('Failed to set custom receivers.');
/**
 * One function for the whole module, because the cleanup in `start` finds it among the handlers by
 * identity. It looks the platform up for each line and drops the line if there is none.
 */
const forwardToPlatform = (line: string) => getCastPlatform()?.logMessage(line);

/**
 * Handles what the viewer does in the cast platform's list of devices. The page has only one such object. Scripts of
 * other builds use it, too, so the names of its methods are fixed.
 */
export class CastController extends EventPublisher<CastControllerEvents> {
  /**
   * Set as soon as a device is picked, while its `screen` may still be unknown. Code that needs
   * the screen has to check for it separately.
   */
  private session: ReceiverSession | null = null;
  private hasCastReceivers = false;
  private readonly customReceivers: CustomReceivers;

  constructor(
    private readonly screenService: ScreenService,
    private readonly appId: string,
    private readonly theme = 'cl',
    private readonly isDialDisabled = false,
  ) {
    super();
    this.customReceivers = new CustomReceivers(screenService);
  }

  // Start

  init(castsThisTab: boolean, onDone: (isReady: boolean) => void): void {
    const platform = getCastPlatform();
    if (!platform) {
      onDone(false);
      return;
    }
    platform.timeout.requestSession = PICKER_TIMEOUT;
    platform.initialize(
      this.makeConfig(platform, castsThisTab),
      () => {
        // The platform answers later, and the controller may have been disposed by then. Listeners
        // attached now would miss their cleanup, so nothing is attached, and `onDone` isn't
        // called.
        if (this.isDisposed()) return;
        this.start(platform);
        onDone(true);
      },
      (error) => {
        logFailure('Failed to initialize API')(error);
        onDone(false);
      },
    );
  }

  private makeConfig(platform: CastPlatform, castsThisTab: boolean) {
    const { AutoJoinPolicy, DefaultActionPolicy } = platform;
    const request = new platform.SessionRequest(this.appId);
    if (!this.isDialDisabled) request.dialRequest = new platform.DialRequest(DIAL_APP);
    // The platform can rejoin a session of the same tab and origin by itself. The session callback
    // then runs without a call of `requestSession`, which is the resumed case in
    // `onSessionEstablished`.
    const config = new platform.ApiConfig(
      request,
      (session) => this.onSessionEstablished(session),
      (availability) => this.onReceiverAvailability(availability === platform.ReceiverAvailability.AVAILABLE),
      AutoJoinPolicy.TAB_AND_ORIGIN_SCOPED,
      castsThisTab ? DefaultActionPolicy.CAST_THIS_TAB : DefaultActionPolicy.CREATE_SESSION,
    );
    config.customDialLaunchCallback = (launch) => this.onDialLaunch(launch);
    return config;
  }

  private start(platform: CastPlatform): void {
    platform.addReceiverActionListener(this.onReceiverAction);
    addDebugLogHandler(forwardToPlatform);
    const key = this.screenService.subscribe('onlineScreenChange', () => this.updateCustomReceivers(logLostReceivers));
    this.addDisposeCallback(() => {
      platform.removeReceiverActionListener(this.onReceiverAction);
      this.screenService.unsubscribeByKey(key);
      const handlers = getDebugLogHandlers();
      const index = handlers.indexOf(forwardToPlatform);
      // Without this check, a handler that is already gone would give -1, and `splice(-1, 1)`
      // would remove the last handler, which belongs to someone else.
      if (index >= 0) handlers.splice(index, 1);
    });
    // Publishes the availability even if there is no device, so subscribers get a value without
    // waiting for a change.
    this.updateCustomReceivers(logFailure('Failed to set initial custom receivers'));
  }

  // Devices

  private isAnyReceiverAvailable(): boolean {
    // The current session counts on its own: with no cast receivers and no custom ones, the result
    // is still true while a device is in use.
    return this.hasCastReceivers || !this.customReceivers.isEmpty() || Boolean(this.session);
  }

  private publishAvailability(): void {
    this.publish('zv-remote-cast2-availability-change', this.isAnyReceiverAvailable());
  }

  /**
   * Updates the page's own entries in the platform's list of devices. Always publishes an event, because listeners need
   * every change of the screens.
   */
  private updateCustomReceivers(onError: OnCastError): void {
    this.customReceivers.update(this.session?.receiver, onError);
    this.publishAvailability();
  }

  private onReceiverAvailability(isAvailable: boolean): void {
    // Compares the combined value, not the platform's report. If the report drops to false while a
    // custom screen is listed, the value stays true and nothing is published.
    const wasAvailable = this.isAnyReceiverAvailable();
    this.hasCastReceivers = isAvailable;
    if (this.isAnyReceiverAvailable() !== wasAvailable) this.publishAvailability();
  }

  /** Called when the viewer has picked or stopped a device. */
  private readonly onReceiverAction = (receiver: CastReceiver | null, action: string): void => {
    const platform = getCastPlatform();
    if (!receiver || !platform) {
      log('Receiver action without a receiver.');
      return;
    }
    // Changes the platform's object itself, before a session gets it. So the session, the events
    // and the name that the facade stores all have the decoded text.
    receiver.friendlyName = platform.unescape(receiver.friendlyName);
    // Compares labels, since the platform may pass another object for the same device. Without a
    // session this is false, so `session!` below never meets null.
    const isCurrent = this.session?.receiver.label === receiver.label;
    if (action === platform.ReceiverAction.CAST) {
      // Picking the current device again starts nothing new. It only repeats the event with the
      // screen, if the screen is known.
      if (isCurrent) this.publishKnownScreen();
      else this.pickReceiver(receiver, platform);
    } else if (action === platform.ReceiverAction.STOP) {
      // Leaves `session` in place. It is cleared when the session object reports a null screen,
      // see `replaceSession`.
      if (isCurrent) this.session!.stop();
      else log(`Stopping receiver w/o session: ${receiver.friendlyName}`);
    }
  };

  private pickReceiver(receiver: CastReceiver, { ReceiverType }: CastPlatform): void {
    // Ends the session with the old device before the new one begins.
    if (this.session) this.stopSession();
    const { screenService, theme } = this;
    const { receiverType: type } = receiver;
    if (type === ReceiverType.CUSTOM) this.setSession(new ManualSession(screenService, receiver));
    else if (type === ReceiverType.DIAL) this.setSession(new DialSession(screenService, receiver, theme));
    else if (type === ReceiverType.CAST) this.setSession(new CastSession(screenService, receiver));
    else log(`Unknown receiver type: ${type}`);
  }

  // The session

  /**
   * Makes this the current session. `isResumed`: whether an earlier page, or another part of this one, had already
   * chosen the device.
   */
  private setSession(session: ReceiverSession | null, isResumed = false): void {
    // More than a shortcut: `replaceSession` disposes the current session, so passing the same
    // object on would destroy it. `onDialLaunch` does pass the current `DialSession` again. A
    // second null publishes nothing.
    if (session === this.session) return;
    this.replaceSession(session);
    if (!session) {
      this.publish('zv-remote-cast2-session-change', null);
    } else if (isResumed) {
      this.publish('zv-remote-cast2-receiver-resumed', session.receiver);
      // A resumed session has nothing new to play, hence null. A picked device gets its parameters
      // later, through `setLaunchParams`.
      session.launchWithParams(null);
    } else {
      this.publish('zv-remote-cast2-receiver-selected', session.receiver);
    }
  }

  /**
   * Swaps the session without an event about the device. The new session's reports about its
   * screen still reach the page.
   */
  private replaceSession(session: ReceiverSession | null): void {
    this.session?.dispose();
    this.session = session;
    session?.subscribe('sessionScreen', (screen) => {
      // A replaced session may still report. Without this check, its late null would end the
      // session that took its place.
      if (session !== this.session) return;
      if (screen) this.publishKnownScreen();
      else this.setSession(null);
    });
  }

  /**
   * Publishes nothing while the screen is unknown, because null would tell listeners that the
   * session has ended.
   */
  private publishKnownScreen(): void {
    const screen = this.session?.screen;
    if (screen) this.publish('zv-remote-cast2-session-change', screen);
  }

  private onSessionEstablished(platformSession: PlatformSession): void {
    const platform = getCastPlatform();
    if (this.isDisposed() || !platform) return;
    log(`onSessionEstablished: ${platformSession.sessionId}`);
    const { receiver } = platformSession;
    const { CAST, CUSTOM } = platform.ReceiverType;
    const isCast = receiver.receiverType === CAST;
    // Devices of this type are served by `ManualSession`, so the platform's session isn't
    // attached.
    if (receiver.receiverType === CUSTOM) return;
    if (!this.session) {
      if (!isCast) {
        log('No session for a device that is not of the cast platform.');
        return;
      }
      // This page has no session yet, so an earlier page has started it. Resumes that session.
      receiver.friendlyName = platform.unescape(receiver.friendlyName);
      this.setSession(new CastSession(this.screenService, receiver), true);
    } else if (isCast && this.session.receiver.receiverType !== CAST && this.isSameDevice(receiver)) {
      // The device was picked under another entry, such as a paired screen, and turns out to be a
      // cast device. For the viewer it is still the same one, so no event announces a new device.
      this.replaceSession(new CastSession(this.screenService, receiver));
    }
    this.session?.setCastSession(platformSession);
  }

  /** Whether this is the current device. The platform may also list a paired screen as a device of its own. */
  private isSameDevice({ label }: CastReceiver): boolean {
    const currentLabel = this.session?.receiver.label;
    // One and the same screen has to match both labels. Two screens that match one label each
    // don't make the devices equal.
    return this.screenService.getScreens().some((screen) => screen.matches(label) && screen.matches(currentLabel));
  }

  /**
   * Answers the platform's question what to start on a device. Throws an error if the viewer hasn't picked the device
   * on this page.
   */
  private async onDialLaunch(launch: DialLaunchRequest): Promise<DialLaunchResponse> {
    const platform = getCastPlatform();
    if (this.isDisposed() || !platform) throw new Error('disposed');
    const { receiver } = launch;
    // Without a session the current label is undefined, so this refuses as well. As the method is
    // async, the platform gets a rejected promise.
    if (this.session?.receiver.label !== receiver.label) throw new Error('illegal DIAL launch');
    receiver.receiverType = platform.ReceiverType.DIAL;
    const { session } = this;
    const isDial = session instanceof DialSession;
    // Another kind of session has already found the screen, so the app needs no start: the answer
    // is `false`, and the page gets the screen again.
    if (!isDial && session.screen) {
      this.publishKnownScreen();
      return new platform.DialLaunchResponse(false);
    }
    const dialSession = isDial ? session : new DialSession(this.screenService, receiver, this.theme);
    this.setSession(dialSession);
    // Stays pending until the session calls `resolve`, so the platform waits for its answer.
    return new Promise((resolve) => dialSession.answerLaunchRequest(launch, resolve));
  }

  // Called by the page's scripts

  requestSession(): void {
    if (this.isDisposed()) return;
    getCastPlatform()?.requestSession(
      (session) => this.onSessionEstablished(session),
      (error) => {
        logFailure('Failed to estabilish a session')(error);
        // Closing the list keeps the current session. Other errors, such as `TIMEOUT`, end it, and
        // listeners get null.
        if (error.code !== getCastPlatform()?.ErrorCode.CANCEL) this.setSession(null);
      },
    );
  }

  setLaunchParams(params: LaunchParams | null): void {
    if (this.session) this.session.launchWithParams(params);
    else log('setLaunchParams: no session.');
  }

  stopSession(): void {
    if (!this.session) {
      log('stopSession: no session.');
      return;
    }
    // Has to come first, since `setSession(null)` disposes the session. If `stop` reports a null
    // screen at once, `session` is already null afterwards, and the event isn't published twice.
    this.session.stop();
    this.setSession(null);
  }

  getCastSession(): PlatformSession | null {
    return this.session?.getPlatformSession() ?? null;
  }

  /** Shows the status of the connected screen in the platform's list. Without `screenId`, there is no connection. */
  setConnectedScreenStatus(screenId: string | undefined, status: string | undefined): void {
    const sessionScreen = this.session?.screen;
    // A session whose screen is still unknown is kept. With session screen `a` and `screenId` `b`,
    // the session ends here, and `adoptScreen` below creates one for `b`.
    if (!screenId || (sessionScreen && sessionScreen.id !== screenId)) this.setSession(null);
    if (!screenId || !status) {
      log('setConnectedScreenStatus: no screen.');
      return;
    }
    if (!this.session) this.adoptScreen(screenId);
    // There may still be no session here, if `adoptScreen` didn't know the screen.
    this.session?.setReceiverStatus(status);
  }

  /** Adds a screen to the platform's list, because the page has connected to it without the platform. */
  private adoptScreen(screenId: string): void {
    const screen = this.screenService.getScreens().find((known) => known.matches(screenId));
    if (!screen) {
      log('setConnectedScreenStatus: Unknown screen.');
      return;
    }
    const receiver = this.customReceivers.findOrAdd(screen, logLostReceivers);
    // Counts as resumed, because the viewer didn't pick it in the list: the facade stores the
    // receiver but publishes no topic about a selection.
    this.setSession(new ManualSession(this.screenService, receiver), true);
  }

  /**
   * Neither calls `stop` on the session nor publishes a change, unlike `stopSession`.
   */
  protected override releaseResources(): void {
    this.session?.dispose();
    this.session = null;
    super.releaseResources();
  }
}
