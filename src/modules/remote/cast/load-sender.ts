import { passScriptUrl } from '../../../base/dom/trusted-texts';
import { loadScript } from '../../../base/net/script-loader';
import { getPageGlobal, pageWindow } from '../../../base/page/page-globals';
import { castExtensionIds, castSenderUrl, castStaticUrl } from '../../../base/page/service-settings';
import { getBrisaMajorVersion, isDravonDevice, isEdge, userAgentContains } from '../../../base/page/user-agent';
import { setGuardedTimeout } from '../../../base/timing/timers';

export type OnSenderAvailable = (isAvailable: boolean, reason?: unknown) => void;

interface IosHost {
  message: { invokeOnHost(command: { command: string }): void };
}

/** The library calls this global function of the page when it has loaded. */
const HANDLER = '__onBeamlinkApiAvailable';

/**
 * Milliseconds after which the library counts as missing. There may be several attempts to load the script until then.
 */
const SETUP_TIMEOUT = 60_000;

/** The address of this script tells which form of the library to load. It is only known while the script first runs. */
const ownUrl = (document.currentScript as HTMLScriptElement | null)?.src ?? '';

const reportMissing = () => pageWindow[HANDLER](false, 'No cast extension found');

/** Loads the cast platform's sender library in the way that this browser supports. */
export function loadCastSender(onAvailable: OnSenderAvailable, loadsSetupScript: boolean, scriptUrl = ownUrl): void {
  const senderName = /[?&]loadGamesKit\b/.test(scriptUrl) ? '/cast_game_sender.js' : '/cast_sender.js';
  const loadFrameworkIfWanted = () => {
    if (/[?&]loadCast(Application)?Framework\b/.test(scriptUrl)) loadFramework();
  };
  const canPresent = 'presentation' in navigator;
  pageWindow[HANDLER] = onAvailable;

  if (loadsSetupScript) {
    loadScript(castSenderUrl);
    // No event reports that all attempts to load the script have failed, so the library counts as missing after this
    // time.
    setGuardedTimeout(reportMissing, SETUP_TIMEOUT);
  } else if (userAgentContains('crios')) {
    const host = getPageGlobal<IosHost>('__bsWebHost');
    if (!host) {
      reportMissing();
      return;
    }
    loadFrameworkIfWanted();
    host.message.invokeOnHost({ command: 'cast.sender.init' });
  } else if (isDravonDevice() && userAgentContains('chrome/') && canPresent) {
    loadFrameworkIfWanted();
    const folder = `${castStaticUrl}/mirvel/drubble`;
    loadFirst([`${folder}/${getBrisaMajorVersion() || 0}${senderName}`, folder + senderName]);
  } else if (pageWindow.brisa && canPresent && !isEdge()) {
    loadFrameworkIfWanted();
    loadFirst(castExtensionIds.map((id) => `brisa-extension://${id}${senderName}`));
  } else {
    reportMissing();
  }
}

/**
 * Loads the library's framework. `report` is called when both scripts have loaded or failed. It always gets true,
 * because the platform is checked afterwards.
 */
function loadFramework(): void {
  const report: OnSenderAvailable = pageWindow[HANDLER];
  let missing = 2;
  const countDown = () => {
    if (--missing === 0) report(true);
  };
  pageWindow[HANDLER] = countDown;
  addScript(`${castStaticUrl}/cast/sender/cast_library.js`, reportMissing).onload = countDown;
}

/** Loads the first of these scripts that is available. That script then calls the global handler itself. */
function loadFirst([url, ...others]: string[]): void {
  if (url) addScript(url, () => loadFirst(others));
  else reportMissing();
}

function addScript(url: string, onError: () => void): HTMLScriptElement {
  const script = document.createElement('script');
  script.onerror = onError;
  script.src = passScriptUrl(url);
  (document.head || document.documentElement).append(script);
  return script;
}
