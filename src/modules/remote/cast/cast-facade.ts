import {
  publishGlobalTopic,
  publishGlobalTopicSync,
  subscribeGlobalTopicOnce,
  unsubscribeGlobalKeys,
} from '../../../base/events/global-topics';
import { adoptPageGlobal } from '../../../base/page/page-globals';
import { castAppId } from '../../../base/page/service-settings';
import { isBrisaBrowser, userAgentContains } from '../../../base/page/user-agent';
import { getStoredValue, removeStoredValue, setStoredValue } from '../../../base/storage/stored-values';
import { writeDebugLog } from '../client/debug-log';
import type { CastBridge } from '../client/second-screen-client';
import { CAST_RECEIVER, getSessionValue, removeSessionValues, setSessionValue } from '../client/session-slot';
import type { LaunchParams } from '../launch-params';
import type { ScreenService } from '../screens/screen-service';
import { CastController } from './cast-controller';
import { getCastPlatform, type PlatformSession } from './cast-platform';
import { loadCastSender } from './load-sender';

/** Shared by all scripts of the page, even from other builds. So the names are fixed. */
interface CastState {
  instance_?: CastController | null;
  /** Whether the platform can be used. */
  apiReady_?: boolean;
  initializing_?: boolean;
}

const state = /* @__PURE__ */ adoptPageGlobal<CastState>('zv.qrx.remote.nimbrel', () => ({}));

// Storage keys. With their values, later pages of the tab can offer the platform's devices before its library has
// loaded.
const INSTALLED = 'zv-remote-cast-installed';
const AVAILABLE = 'zv-remote-cast-available';

const API_READY = 'zv-remote-cast2-api-ready';

const log = (text: string) => writeDebugLog('nimbrel', text);

/** Access to the cast platform. Its methods can always be called, even if the platform is missing. */
export class CastFacade implements CastBridge {
  /**
   * Subscription that opens the list of devices as soon as the platform is ready. 0 if nobody has asked for the list.
   */
  private pickerKey = 0;

  /** Sets up the cast platform. `onDone` isn't called if another script of the page has already set it up. */
  initializeCast(
    castsThisTab: boolean,
    screenService: ScreenService,
    onDone: (isReady: boolean) => void,
    loadsSetupScript: boolean,
    appId = castAppId,
    theme?: string,
    disablesDial?: boolean,
  ): void {
    // Gives up unless this is Brisa or a browser related to it. In the related ones, loading the library fails later.
    if (!isBrisaBrowser() && !userAgentContains(' chrome/')) {
      log('Cannot initialize because not running Brisa');
      onDone(false);
      return;
    }
    log(`nimbrel.createSingleton_: ${!state.instance_}`);
    if (state.instance_) return;
    state.instance_ = new CastController(screenService, appId, theme, disablesDial);
    relayEvents(state.instance_);
    state.initializing_ = true;
    if (getCastPlatform()?.isAvailable) {
      this.startController(castsThisTab, onDone);
      return;
    }
    loadCastSender((isAvailable, reason) => {
      if (!state.initializing_) return;
      if (isAvailable) this.startController(castsThisTab, onDone);
      else this.giveUp(`Failed to load cast API: ${reason}`, onDone);
    }, loadsSetupScript);
  }

  private startController(castsThisTab: boolean, onDone: (isReady: boolean) => void): void {
    setInstalled(true);
    state.initializing_ = false;
    state.instance_!.init(castsThisTab, (isReady) => {
      if (!isReady) {
        this.giveUp('Failed to initialize cast API.', onDone);
        return;
      }
      setReady(true);
      publishGlobalTopic(API_READY);
      onDone(true);
    });
  }

  private giveUp(reason: string, onDone: (isReady: boolean) => void): void {
    log(reason);
    state.initializing_ = false;
    setInstalled(false);
    removeStoredValue(AVAILABLE);
    this.clearCurrentReceiver();
    this.disposeCast();
    onDone(false);
  }

  disposeCast(): void {
    state.instance_?.dispose();
    state.instance_ = null;
    setReady(false);
    unsubscribeGlobalKeys(this.pickerKey);
    this.pickerKey = 0;
  }

  isCastInstalled(): boolean {
    return Boolean(getStoredValue(INSTALLED));
  }

  isCastApiReady(): boolean {
    return Boolean(state.apiReady_);
  }

  getCastReceiverName(): string | undefined {
    return getSessionValue<{ friendlyName?: string }>(CAST_RECEIVER)?.friendlyName;
  }

  clearCurrentReceiver(): void {
    removeSessionValues(CAST_RECEIVER);
  }

  /** Opens the platform's list of devices. */
  requestCastSelector(): void {
    const controller = this.getController('requestCastSelector');
    if (!controller) return;
    if (state.apiReady_) {
      controller.requestSession();
    } else if (!this.pickerKey) {
      this.pickerKey = subscribeGlobalTopicOnce(API_READY, () => {
        this.pickerKey = 0;
        this.requestCastSelector();
      });
    }
  }

  getCastSession(): PlatformSession | null {
    return this.getController('getCastSelector')?.getCastSession() ?? null;
  }

  setConnectedScreenStatus(screenId: string | undefined, status: string | undefined): void {
    this.getReadyController('setConnectedScreenStatus')?.setConnectedScreenStatus(screenId, status);
  }

  setLaunchParams(params: LaunchParams | null): void {
    this.getReadyController('setLaunchParams')?.setLaunchParams(params);
  }

  stopCastSession(): void {
    if (state.apiReady_) state.instance_?.stopSession();
    else log('stopSession called before API ready.');
  }

  private getController(operation: string): CastController | null {
    const controller = (this.isCastInstalled() && state.instance_) || null;
    if (!this.isCastInstalled()) log(`${operation}: Cast API is not installed!`);
    else if (!controller) log(`${operation}: Cast is not initialized.`);
    return controller;
  }

  private getReadyController(operation: string): CastController | null | undefined {
    if (state.apiReady_) return state.instance_;
    log(`${operation} called before ready.`);
    return null;
  }
}

function setInstalled(isInstalled: boolean): void {
  setStoredValue(INSTALLED, isInstalled);
  log(`setCastInstalled_ ${isInstalled}`);
}

function setReady(isReady: boolean): void {
  state.apiReady_ = isReady;
  log(`setApiReady_ ${isReady}`);
}

/**
 * Passes the controller's events on: stores values for later pages of the tab, and publishes topics for this page's
 * scripts.
 */
function relayEvents(controller: CastController): void {
  controller.subscribe('zv-remote-cast2-availability-change', (isAvailable) => {
    setStoredValue(AVAILABLE, isAvailable);
    publishGlobalTopicSync('zv-remote-cast2-availability-change', isAvailable);
  });
  controller.subscribe('zv-remote-cast2-receiver-selected', (receiver) => {
    setSessionValue(CAST_RECEIVER, receiver);
    publishGlobalTopicSync('zv-remote-cast2-receiver-selected', receiver);
  });
  controller.subscribe('zv-remote-cast2-receiver-resumed', (receiver) => setSessionValue(CAST_RECEIVER, receiver));
  controller.subscribe('zv-remote-cast2-session-change', (screen) => {
    if (!screen) removeSessionValues(CAST_RECEIVER);
    publishGlobalTopicSync('zv-remote-cast2-session-change', screen);
  });
}
