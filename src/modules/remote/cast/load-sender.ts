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

/** The library calls this page global when it has loaded. */
const HANDLER = '__onBeamlinkApiAvailable';

/** Milliseconds: the script is fetched several times. */
const SETUP_TIMEOUT = 60_000;

/** The page chooses between the library's forms in this script's own address, which is known only while it runs. */
const ownUrl = (document.currentScript as HTMLScriptElement | null)?.src ?? '';

const reportMissing = () => pageWindow[HANDLER](false, 'No cast extension found');

/** Fetches the cast platform's sender library in the way that this browser knows. */
export function loadCastSender(onAvailable: OnSenderAvailable, loadsSetupScript: boolean, scriptUrl = ownUrl): void {
  const senderName = /[?&]loadGamesKit\b/.test(scriptUrl) ? '/cast_game_sender.js' : '/cast_sender.js';
  const loadFrameworkIfWanted = () => {
    if (/[?&]loadCast(Application)?Framework\b/.test(scriptUrl)) loadFramework();
  };
  const canPresent = 'presentation' in navigator;
  pageWindow[HANDLER] = onAvailable;

  if (loadsSetupScript) {
    loadScript(castSenderUrl);
    // A script that is lost for good doesn't tell so.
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

/** The library is there once both scripts have reported. What they report doesn't matter: the platform is asked next. */
function loadFramework(): void {
  const report: OnSenderAvailable = pageWindow[HANDLER];
  let missing = 2;
  const countDown = () => {
    if (--missing === 0) report(true);
  };
  pageWindow[HANDLER] = countDown;
  addScript(`${castStaticUrl}/cast/sender/cast_library.js`, reportMissing).onload = countDown;
}

/** A script that loads reports by itself. */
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
