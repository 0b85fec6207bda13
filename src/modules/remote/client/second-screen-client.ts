import { Disposable } from '../../../base/events/disposable';
import { publishGlobalTopicSync, subscribeGlobalTopic } from '../../../base/events/global-topics';
import { getConfigValue, getExperimentFlag } from '../../../base/page/config-registry';
import { getStoredText, getStoredValue, removeStoredValue, setStoredValue } from '../../../base/storage/stored-values';
import type { ChannelParams } from '../channel/divanix-channel';
import { ConnectReason, DisconnectReason, DivanixConnection, ProxyState } from '../connection/divanix-connection';
import type { LaunchParams } from '../launch-params';
import { PairingServerApi } from '../screens/pairing-server-api';
import { describeScreen, type RemoteScreen } from '../screens/remote-screen';
import { exportScreenService, ScreenService } from '../screens/screen-service';
import { ScreenServiceProxy } from '../screens/screen-service-proxy';
import { writeDebugLog } from './debug-log';
import { adoptSession } from './session-slot';
import { sharedState } from './shared-state';
import {
  claimDeviceId,
  getDeviceId,
  getSessionPageVideoId,
  getSessionScreenId,
  getSessionVideoId,
  purgeExpiredEntries,
  refreshRemoteSidCookie,
  releaseSession,
} from './stored-session';

/** A device on which the viewer can choose to play the video. */
export interface Receiver {
  /** Id of a screen, or `CAST_RECEIVER_KEY`. */
  key: string;
  name: string;
}

/** Key of a single entry for all devices of the cast platform, which has its own list of them. */
export const CAST_RECEIVER_KEY = 'cast-selector-receiver';

/** The functions of the cast platform that the client needs. */
export interface CastBridge {
  initializeCast(
    castsThisTab: boolean,
    screenService: ScreenService,
    onDone: (isReady: boolean) => void,
    loadsSetupScript: boolean,
    appId: string | undefined,
    theme: string | undefined,
    disablesDial: boolean,
  ): void;
  isCastInstalled(): boolean;
  getCastReceiverName(): string | null | undefined;
  clearCurrentReceiver(): void;
  setConnectedScreenStatus(screenId: string | undefined, status: string | undefined): void;
  /** Ends the platform's session, if the platform is ready. */
  stopCastSession(): void;
}

/** The page's setting "QRX_CONFIG". */
interface ClientConfig {
  /** The name that screens show for this remote control. */
  device: string;
  app: string;
  divanixApiHost?: string;
  isAuto?: boolean;
  theme?: string;
  appId?: string;
  loadCastApiSetupScript?: boolean;
  disableDial?: boolean;
}

const SESSION_NAME = 'zv-remote-session-name';
const SESSION_APP = 'zv-remote-session-app';
const SCREEN_STATUS = 'Zuvio TV';

const log = (message: string) => writeDebugLog('remote', message);

/** Finds screens, and manages the page's connection to one of them. Publishes changes as page-global topics. */
export class SecondScreenClient extends Disposable {
  private api!: PairingServerApi;
  private screenServiceProxy: ScreenServiceProxy | undefined;

  constructor(private readonly cast: CastBridge) {
    super();
  }

  /**
   * Prepares this client. The page's first client also creates what all its scripts share. `pageVideo`: the video to
   * play if an earlier page of the tab was connected to a screen.
   */
  initialize(castsThisTab: boolean, pageVideo: LaunchParams | null = null): void {
    const config = getConfigValue<ClientConfig>('QRX_CONFIG', { device: 'Desktop', app: 'zuvio-desktop' });
    purgeExpiredEntries();
    adoptSession();
    refreshRemoteSidCookie();
    this.api = new PairingServerApi(config.divanixApiHost);
    sharedState.deferredProxies_ ??= [];
    if (!sharedState.channelParams_?.id) sharedState.channelParams_ = makeDefaultChannelParams();
    if (!sharedState.screenService_) this.createScreenService(config, castsThisTab);
    if (sharedState.initialized_) return;
    sharedState.initialized_ = true;
    log(`Initializing: ${JSON.stringify(config)}`);
    this.subscribeToTopics();
    const params = completeChannelParams(sharedState.channelParams_, config);
    log(` -- with channel params: ${JSON.stringify(params)}`);
    this.setChannelParams(params);
    this.getScreenService().start();
    if (!sharedState.currentScreenId_) this.resumeConnection(pageVideo);
  }

  private createScreenService(config: ClientConfig, castsThisTab: boolean): void {
    const service = new ScreenService(this.api);
    sharedState.screenService_ = exportScreenService(service);
    const onCastDone = (isReady: boolean) => {
      if (isReady) {
        if (sharedState.currentScreenId_) this.showCastStatus();
        return;
      }
      // Without the cast platform, this client itself reports changes of the available screens.
      service.subscribe('onlineScreenChange', publishAvailabilityChange);
      // Makes players refresh their lists of devices, which may still offer the cast platform.
      publishAvailabilityChange();
    };
    const { loadCastApiSetupScript, appId, theme, disableDial } = config;
    this.cast.initializeCast(castsThisTab, service, onCastDone, !!loadCastApiSetupScript, appId, theme, !!disableDial);
  }

  /** These subscriptions are never removed, because the page's other players need them even if this player is gone. */
  private subscribeToTopics(): void {
    subscribeGlobalTopic('zv-remote-cast2-availability-change', publishAvailabilityChange);
    subscribeGlobalTopic('zv-remote-cast2-receiver-selected', () => {
      this.setConnectData(null);
      publishGlobalTopicSync('zv-remote-auto-connect', CAST_RECEIVER_KEY);
    });
    subscribeGlobalTopic('zv-remote-cast2-receiver-resumed', () =>
      publishGlobalTopicSync('zv-remote-receiver-resumed', CAST_RECEIVER_KEY),
    );
    subscribeGlobalTopic('zv-remote-cast2-session-change', (screen: RemoteScreen | null) =>
      this.onCastSessionChange(screen),
    );
    subscribeGlobalTopic('zv-remote-connection-change', (isConnected: boolean) => this.onConnectionChange(isConnected));
  }

  private onConnectionChange(isConnected: boolean): void {
    if (isConnected) {
      this.showCastStatus();
    } else if (!this.getSessionScreen()) {
      this.cast.setConnectedScreenStatus(undefined, undefined);
      this.cast.clearCurrentReceiver();
    }
  }

  private showCastStatus(): void {
    this.cast.setConnectedScreenStatus(sharedState.currentScreenId_, SCREEN_STATUS);
  }

  /**
   * Ends the connection to the old screen and connects to the new one. The platform's new session has already begun, so
   * it must not be ended.
   */
  private onCastSessionChange(screen: RemoteScreen | null): void {
    log(`remote.onCastSessionChange_: ${describeScreen(screen)}`);
    if (screen && this.getCurrentScreen()?.id === screen.id) {
      this.showCastStatus();
      return;
    }
    const connectData = this.getConnectData();
    this.endConnection();
    if (!screen) return;
    // Ending the old connection has cleared the data for the new one, so they are set again.
    this.setConnectData(connectData);
    this.connectToScreen(screen, ConnectReason.ChosenByUser);
  }

  /**
   * Sets how this remote control identifies itself, on later pages as well. Without `params`, the next page uses the
   * defaults.
   */
  setChannelParams(params: ChannelParams | undefined): void {
    if (params) {
      setStoredValue(SESSION_APP, params.app);
      setStoredValue(SESSION_NAME, params.name);
    } else {
      removeStoredValue(SESSION_APP);
      removeStoredValue(SESSION_NAME);
    }
    sharedState.channelParams_ = params;
  }

  /** Returns the page's screen service, whichever script has created it. */
  getScreenService(): ScreenServiceProxy {
    return (this.screenServiceProxy ??= this.registerDisposable(new ScreenServiceProxy(sharedState.screenService_!)));
  }

  connectToScreen(screen: RemoteScreen, reason: ConnectReason): DivanixConnection {
    sharedState.currentScreenId_ = screen.id;
    // Each connection has a record of its own, because an earlier one may still have to stop its screen.
    const params = { ...sharedState.channelParams_! };
    sharedState.channelParams_ = params;
    params.id = params.id.replace(getDeviceId(), claimDeviceId());
    const connection = new DivanixConnection(this.api, screen, params);
    connection.connect(reason, sharedState.connectData_);
    connection.subscribe('beforeDisconnect', (why) => publishGlobalTopicSync('zv-remote-before-disconnect', why));
    connection.subscribe('beforeDispose', () => {
      if (sharedState.connection_ === connection) this.setConnection(null);
    });
    this.setConnection(connection);
    return connection;
  }

  setConnection(connection: DivanixConnection | null): void {
    const hadConnection = Boolean(sharedState.connection_);
    this.setConnectData(null);
    if (!connection) sharedState.currentScreenId_ = '';
    sharedState.connection_ = connection;
    for (const callback of sharedState.deferredProxies_?.splice(0) ?? []) callback(connection);
    if (hadConnection !== Boolean(connection)) publishGlobalTopicSync('zv-remote-connection-change', !hadConnection);
  }

  /** Ends the connection and the cast platform's session. */
  stopConnection(): void {
    this.cast.stopCastSession();
    this.endConnection();
  }

  private endConnection(): void {
    const connection = sharedState.connection_;
    connection?.disconnect(DisconnectReason.Ended);
    // If another script has made the connection, this client isn't told of its end, and forgets it here.
    if (connection && sharedState.connection_ === connection) this.setConnection(null);
  }

  getConnection(): DivanixConnection | null {
    return sharedState.connection_ ?? null;
  }

  hasConnection(): boolean {
    const { connection_: connection } = sharedState;
    return !!connection && connection.getProxyState() !== ProxyState.Gone;
  }

  /** Whether the page is connected to the screen, and has sent it this video. Without `videoId`, any video counts. */
  isConnectedFor(screenId: string, videoId: string | undefined): boolean {
    if (!this.hasConnection() || this.getCurrentScreen()?.id !== screenId) return false;
    return !videoId || this.getConnection()!.getPlayerContextData().videoId === videoId;
  }

  /** Returns the screen of the current connection. */
  getCurrentScreen(): RemoteScreen | undefined {
    return this.findScreen(sharedState.currentScreenId_);
  }

  /** Returns the screen of this player's session, which an earlier page may have started. */
  getSessionScreen(): RemoteScreen | undefined {
    return this.findScreen(getSessionScreenId());
  }

  /** Returns the screen with this key: its id, or that of its device in the local network. */
  findScreen(key: string | null | undefined): RemoteScreen | undefined {
    return this.getScreenService()
      .getScreens()
      .find((screen) => screen.matches(key));
  }

  resumeConnection(pageVideo: LaunchParams | null): void {
    const screen = this.getSessionScreen();
    if (!screen) {
      releaseSession();
      this.cast.clearCurrentReceiver();
      log('Skipping connecting because no session screen found.');
      return;
    }
    log(`Resume connection to: ${describeScreen(screen)}`);
    const videoId = getSessionVideoId();
    // If the page is only loaded again, the screen keeps a video that somebody else has chosen there.
    const isKept = videoId && pageVideo?.videoId === getSessionPageVideoId();
    const goesOn = !pageVideo || pageVideo.videoId === videoId || isKept;
    this.setConnectData(goesOn ? null : pageVideo);
    const connection = this.connectToScreen(screen, ConnectReason.Resumed);
    // Until the screen reports its video, the page's video counts as playing there. Without that, the module would connect
    // again, and start that video on the screen.
    if (goesOn && videoId) connection.context.setVideo(pageVideo?.videoId ?? videoId);
  }

  /** Sets what the next connection plays. */
  setConnectData(params: LaunchParams | null): void {
    sharedState.connectData_ = params;
  }

  getConnectData(): LaunchParams | null {
    return sharedState.connectData_ ?? null;
  }

  getReceivers(): Receiver[] {
    const hasCast = this.cast.isCastInstalled() && getStoredValue('zv-remote-cast-available');
    return [...this.getScreenReceivers(), ...(hasCast ? [{ key: CAST_RECEIVER_KEY, name: 'Cast...' }] : [])];
  }

  /** Returns the screens that are switched on, and always the connected one. */
  getScreenReceivers(): Receiver[] {
    const screens = this.getScreenService().getOnlineScreens();
    const current = sharedState.connection_ && this.getCurrentScreen();
    const isMissing = current && !screens.some(({ id }) => id === current.id);
    return (isMissing ? [...screens, current] : screens).map(({ id, name }) => ({ key: id, name }));
  }

  getCurrentReceiver(): Receiver | null {
    const screen = this.getCurrentScreen() ?? this.getSessionScreen();
    const receiver = this.getScreenReceivers().find(({ key }) => screen?.matches(key));
    if (receiver) return receiver;
    const name = this.cast.isCastInstalled() && this.cast.getCastReceiverName();
    return name ? { key: CAST_RECEIVER_KEY, name } : null;
  }
}

function publishAvailabilityChange(): void {
  publishGlobalTopicSync('zv-remote-receiver-availability-change');
}

function makeDefaultChannelParams(): ChannelParams {
  return {
    device: 'REMOTE_CONTROL',
    id: getDeviceId(),
    name: getStoredText(SESSION_NAME) ?? '',
    app: getStoredText(SESSION_APP) ?? '',
    qrxVersion: 3,
  };
}

function completeChannelParams(params: ChannelParams, { isAuto, device, app, theme }: ClientConfig): ChannelParams {
  return {
    ...params,
    id: isAuto ? `${getDeviceId()}#dial` : getDeviceId(),
    name: device,
    app,
    ...(theme && { theme }),
    ...(getExperimentFlag('desktop_enable_autoplay') ? { capabilities: ['atp'] } : {}),
  };
}
