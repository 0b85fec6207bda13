import { passScriptUrl } from '../dom/trusted-texts';
import { nowMs } from '../page/page-clock';
import { FIRST_RETRY_DELAY, LARGE_FILE_PATIENCE, LAST_RETRY_DELAY, startPatience } from './patience';
import { resolveUrl } from './safe-urls';

/**
 * A large file is requested again if it takes this many times as long as the page itself. On slow networks, the core
 * usually takes about five times as long.
 */
const LARGE_FILE_RATIO = 8;

/**
 * Returns after how many milliseconds a large file is requested again. `scriptTime` is how long the page's own script
 * has taken, which may be longer than the page.
 */
export function getLargeFilePatience(scriptTime = 0): number {
  const { responseStart, domInteractive } = performance.timing;
  // The milliseconds that the page has taken to load. 0 if the browser hides the times.
  const pageTime = responseStart ? (domInteractive || nowMs()) - responseStart : 0;
  return Math.max(LARGE_FILE_PATIENCE, LARGE_FILE_RATIO * Math.max(pageTime, scriptTime));
}

/**
 * Inserts a script before all others of the page, and requests it again if that fails. `prepare` gets the new element
 * first.
 *
 * With `patience`, the script is also requested again if it hasn't loaded after this many milliseconds. Use this only
 * for scripts of the player, which do nothing if they arrive twice.
 *
 * `hasRun` returns whether the script works, because browsers also fire "load" for an empty one.
 */
export function insertScriptElement(
  url: string,
  prepare?: (script: HTMLScriptElement) => void,
  patience?: number,
  hasRun: () => boolean = () => true,
): void {
  requestFile('script', url, patience, hasRun, (script, address, first) => {
    script.src = passScriptUrl(address);
    if (first) script.nonce = first.nonce;
    else prepare?.(script);
    const parent = document.head || document.body;
    parent.insertBefore(script, parent.firstChild);
  });
}

/** Inserts a style sheet after all others in the page's head. Requests it again if it fails or takes too long. */
export function insertStylesheetLink(url: string, prepare: (link: HTMLLinkElement) => void): void {
  requestFile('link', url, getLargeFilePatience(), hasRules, (link, address, first) => {
    link.rel = 'stylesheet';
    link.href = address;
    if (!first) prepare(link);
    (document.head || document.body).appendChild(link);
  });
}

/** Whether the page has a preload link with this very address. */
export function isPreloaded(url: string): boolean {
  const address = resolveUrl(url);
  const preloads = document.querySelectorAll<HTMLLinkElement>('link[rel=preload]');
  return Array.from(preloads).some(({ href }) => href === address);
}

function hasRules({ sheet }: HTMLLinkElement): boolean {
  try {
    return sheet!.cssRules.length > 0;
  } catch {
    // The rules of another site's style sheet can't be read, so it counts as loaded.
    return true;
  }
}

/**
 * Loads a file, in several tries if necessary. Each try has its own element, and the first one that loads completely
 * counts.
 *
 * Callers know only the first try's element. So this element fires "load" whichever try has succeeded. If it is removed
 * from the page, there are no more tries.
 */
function requestFile<Tag extends 'script' | 'link'>(
  tag: Tag,
  url: string,
  patience: number | undefined,
  isWhole: (element: HTMLElementTagNameMap[Tag]) => boolean,
  insert: (element: HTMLElementTagNameMap[Tag], address: string, first?: HTMLElementTagNameMap[Tag]) => void,
): void {
  const tries: HTMLElementTagNameMap[Tag][] = [];
  let endPatience = () => {};
  const stopWaiting = () => {
    endPatience();
    window.removeEventListener('online', askAgain);
  };
  const askAgain = () => {
    stopWaiting();
    if (tries[0].parentNode) ask();
  };
  const ask = () => {
    const count = tries.length;
    const element = document.createElement(tag);
    const [first = element] = tries;
    const retryAfter = (delay: number) => {
      endPatience();
      endPatience = startPatience(askAgain, delay + Math.min(FIRST_RETRY_DELAY * 2 ** count, LAST_RETRY_DELAY));
    };
    const onLost = () => {
      if (element !== tries[tries.length - 1] || element.dataset.loaded) return;
      // After a failed preload, browsers also fail the first request for the same file: the second one follows at once.
      if (!count && isPreloaded(url)) {
        askAgain();
        return;
      }
      retryAfter(0);
      window.addEventListener('online', askAgain);
    };
    element.addEventListener('load', (event) => {
      if (!element.dataset.loaded && !isWhole(element)) {
        // The file is empty or broken. Keeps the event from later listeners, which would take the file for a loaded
        // one.
        event.stopImmediatePropagation();
        onLost();
        return;
      }
      stopWaiting();
      // Marks the elements of all other tries: if their script still arrives, it does nothing.
      for (const other of tries) if (other !== element) other.dataset.loaded = 'true';
      if (element !== first) first.dispatchEvent(new Event('load'));
    });
    element.addEventListener('error', onLost);
    if (patience) retryAfter(patience);
    // Gives each try its own address: browsers would let it wait for an earlier request of the same address, even if
    // that never ends.
    insert(element, patience && count ? `${url}${url.includes('?') ? '&' : '?'}retry=${count}` : url, tries[0]);
    tries.push(element);
  };
  ask();
}
