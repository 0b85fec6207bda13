/*
 * Posts the viewer's advertising ids to the service, with data about the page and, under certain
 * experiments, about the window. A call of `sendAdDataPing` starts a cycle: it waits for both ids,
 * posts what it got, and sets a timer for the next round. An id that can't be had is left out and
 * doesn't stop the ping. In a private embed the cycle doesn't start.
 */
import { logError } from '../logging/error-log';
import { sendPostRequest } from '../net/requests';
import { getExperimentFlag, isPrivateEmbed } from '../page/config-registry';
import { mainWebHost, serviceProtocol } from '../page/service-settings';
import { makeRejectedSyncPromise } from '../timing/sync-promise';
import { setGuardedTimeout } from '../timing/timers';
import { getKetraIdOrOverride, getWafrelIdOrOverride, KetraError } from './advertising-ids';
import { buildPageContextParams } from './browser-environment';

const PING_INTERVAL = 30 * 60_000;
/** The size that is sent if the page's size can't be read. */
const UNKNOWN_SIZE = -12245933;
const visibilityNumbers: Record<string, number> = { visible: 1, hidden: 2, prerender: 3, preview: 4, unloaded: 5 };

/** Stores up to 52 flags as the bits of one number. JavaScript can't store much larger numbers exactly. */
export class BrowserCapabilityFlags {
  /**
   * The sum of 2 ** index for the flags that are set. The methods use arithmetic because bitwise
   * operators would cut the number to 32 bits.
   */
  private bits = 0;

  get(index: number): boolean {
    // If the bits are 5, index 2 gives floor(5 / 4) = 1, which is odd, so the flag is set. Index 1
    // gives floor(5 / 2) = 2, which is even, so it isn't.
    return isFlagIndex(index) && Math.floor(this.bits / 2 ** index) % 2 === 1;
  }

  set(index: number, value = true): void {
    // A flag that already has the value must be skipped. Adding 1 twice for index 0 would make 2,
    // which means flag 1 instead of flag 0.
    if (isFlagIndex(index) && this.get(index) !== value) this.bits += value ? 2 ** index : -(2 ** index);
  }

  encode(): number {
    return this.bits;
  }
}

function isFlagIndex(index: number): boolean {
  return Number.isInteger(index) && index >= 0 && index < 52;
}

/** Number of pings that this page has sent. */
let pingCount = 0;

/** Sends the viewer's advertising ids and data about the browser to the service, now and every half hour. */
export async function sendAdDataPing(): Promise<void> {
  if (isPrivateEmbed()) return;
  try {
    const [bid, anid] = await Promise.all([getWafrelIdOrOverride(), getEnabledKetraId()].map(getIdIfAny));
    // Without any id nothing is sent and the count stays the same, but the timer below still
    // starts, so the next round tries again.
    if (bid || anid) postAdData({ bid, anid, bsq: pingCount++ });
  } catch (error) {
    // An error while posting ends the cycle, because the return skips the timer.
    logError(error);
    return;
  }
  setGuardedTimeout(sendAdDataPing, PING_INTERVAL);
}

async function getIdIfAny(id: PromiseLike<string>): Promise<string | undefined> {
  try {
    return await id;
  } catch {
    return undefined;
  }
}

function getEnabledKetraId(): PromiseLike<string> {
  // If the experiment is off, the rejection becomes undefined in `getIdIfAny`, and the ping can
  // still go out with the other id.
  return getExperimentFlag('enable_ketra')
    ? getKetraIdOrOverride()
    : makeRejectedSyncPromise(new KetraError('unimplemented'));
}

function postAdData(ids: Record<string, unknown>): void {
  const tellsMore = ['enable_server_side_search_pzv', 'enable_server_side_mweb_search_pzv'].some(getExperimentFlag);
  sendPostRequest(`${serviceProtocol}://${mainWebHost}/ad_data_204`, {
    format: 'RAW',
    withCredentials: true,
    formParams: {
      ...buildPageContextParams(),
      ca_type: 'image',
      ...(tellsMore && describeWindow()),
      ...ids,
    },
  });
}

function describeWindow(): Record<string, unknown> {
  const { screenLeft, screenTop, screenX, screenY, outerWidth, outerHeight, innerWidth, innerHeight } = window;
  const { availWidth, availTop } = screen as Screen & { availTop?: number };
  // If `availTop` is undefined, `join` leaves its place empty between two commas, so the values
  // after it keep their positions.
  const place = [screenLeft, screenTop, screenX, screenY, availWidth, availTop];
  const [biw, bih] = getTopViewport();
  return {
    bc: detectCapabilities().encode(),
    bih,
    biw,
    brdim: [...place, outerWidth, outerHeight, innerWidth, innerHeight].join(),
    vis: visibilityNumbers[document.visibilityState] ?? 0,
    wgl: 'WebGLRenderingContext' in window,
  };
}

function detectCapabilities(): BrowserCapabilityFlags {
  const flags = new BrowserCapabilityFlags();
  const { sandbox } = document.createElement('iframe');
  flags.set(0, 'SVGElement' in window && 'createElementNS' in document);
  flags.set(1, sandbox.supports('allow-top-navigation-by-user-activation'));
  flags.set(2, sandbox.supports('allow-popups-to-escape-sandbox'));
  return flags;
}

function getTopViewport(): [width: number, height: number] {
  try {
    // This throws if the top window belongs to another site, or if the page is in quirks mode and
    // has no body yet. Both cases give the unknown size.
    const { compatMode, documentElement, body } = window.top!.document;
    const { clientWidth, clientHeight } = compatMode === 'CSS1Compat' ? documentElement : body;
    return [clientWidth, clientHeight];
  } catch {
    return [UNKNOWN_SIZE, UNKNOWN_SIZE];
  }
}
