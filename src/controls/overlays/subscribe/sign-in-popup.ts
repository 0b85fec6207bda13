import { subscribeGlobalTopicOnce, unsubscribeGlobalKeys } from '../../../base/events/global-topics';
import { addUrlParams } from '../../../base/net/query-strings';
import { sanitizeUrl } from '../../../base/net/safe-urls';
import { getConfigValueOrUndefined, setConfigValues } from '../../../base/page/config-registry';

const LOGGED_IN_KEY = 'LOGGED_IN_PUBSUB_KEY';
const DEFAULT_WIDTH = 375;
const DEFAULT_HEIGHT = 440;

/** Returns the address of the sign-in page. `mode` and `feature` tell the service what the viewer signs in for. */
export function buildSignInUrl(mode?: string, feature?: string, host?: string): string {
  const { protocol, host: pageHost } = window.location;
  const next = addUrlParams(`${protocol}//${pageHost}/post_login`, { mode });
  const page = host ? `${protocol}//${host}/signin` : '/signin';
  return addUrlParams(page, { context: 'popup', next, feature });
}

/**
 * Opens the sign-in page, and calls `callback` once the viewer has signed in. Does nothing if the browser blocks the
 * popup.
 */
export function openSignInPopup(
  callback: (details?: unknown) => void,
  mode?: string,
  feature?: string,
  width?: number,
  height?: number,
  host?: string,
): void {
  const [popupWidth, popupHeight] = [width || DEFAULT_WIDTH, height || DEFAULT_HEIGHT];
  const features = `width=${popupWidth},height=${popupHeight},resizable=yes,scrollbars=yes`;
  const popup = window.open(sanitizeUrl(buildSignInUrl(mode, feature, host)), 'loginPopup', features);
  if (!popup) return;
  // Removes the callback of an earlier popup, which this one replaces.
  unsubscribeGlobalKeys(getConfigValueOrUndefined<number>(LOGGED_IN_KEY) ?? 0);
  const key = subscribeGlobalTopicOnce('LOGGED_IN', (details) => {
    setConfigValues('LOGGED_IN', true);
    callback(details);
  });
  setConfigValues(LOGGED_IN_KEY, key);
  try {
    popup.moveTo((screen.width - popupWidth) / 2, (screen.height - popupHeight) / 2);
  } catch {
    // If the popup was already open with a page of another site, the browser refuses to move it.
  }
}
