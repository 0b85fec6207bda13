import { passScriptUrl } from '../dom/trusted-texts';
import { nowMs } from '../page/page-clock';
import { FIRST_RETRY_DELAY, LARGE_FILE_PATIENCE, LAST_RETRY_DELAY, startPatience } from './patience';

/** On slow networks the player core takes about five times as long as the page around it. */
const LARGE_FILE_RATIO = 8;

/** `pageEnd`: when the page had its own script, in case that came after the page. */
export function getLargeFilePatience(pageEnd?: number): number {
  const { responseStart, domInteractive } = performance.timing;
  // Some browsers keep it to themselves, and tell 0.
  const pageTime = responseStart ? (pageEnd || domInteractive || nowMs()) - responseStart : 0;
  return Math.max(LARGE_FILE_PATIENCE, LARGE_FILE_RATIO * pageTime);
}

/**
 * Puts a script before all others of the page, and asks for it again whenever it gets lost on the way. `prepare` gets
 * the element first. A script of this player may have a `patience`: then it is also asked for again when nothing comes.
 * `hasRun` tells its answer from an empty or broken one, which browsers report like any other.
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

/** Puts a style sheet behind all others of the page's head, and asks for it again like for a script. */
export function insertStylesheetLink(url: string, prepare: (link: HTMLLinkElement) => void): void {
  requestFile('link', url, getLargeFilePatience(), hasRules, (link, address, first) => {
    link.rel = 'stylesheet';
    link.href = address;
    if (!first) prepare(link);
    (document.head || document.body).appendChild(link);
  });
}

function hasRules({ sheet }: HTMLLinkElement): boolean {
  try {
    return sheet!.cssRules.length > 0;
  } catch {
    // Those of another site are nobody's business.
    return true;
  }
}

/**
 * Each try is an element of its own, and the first whole answer counts. The page knows only the first element, which
 * hears of it; whoever takes that one out of the page has given the file up.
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
      retryAfter(0);
      window.addEventListener('online', askAgain);
    };
    element.addEventListener('load', (event) => {
      if (!element.dataset.loaded && !isWhole(element)) {
        // Nobody behind this listener may take it for the file.
        event.stopImmediatePropagation();
        onLost();
        return;
      }
      stopWaiting();
      // A script of this player that finds the mark on its element does nothing.
      for (const other of tries) if (other !== element) other.dataset.loaded = 'true';
      if (element !== first) first.dispatchEvent(new Event('load'));
    });
    element.addEventListener('error', onLost);
    if (patience) retryAfter(patience);
    // Browsers wait for an earlier request of the same address, even if it is never answered.
    insert(element, patience && count ? `${url}${url.includes('?') ? '&' : '?'}retry=${count}` : url, tries[0]);
    tries.push(element);
  };
  ask();
}
