/** Milliseconds before a lost file is asked for again; each further time takes twice as long. */
const FIRST_RETRY_DELAY = 500;
const LAST_RETRY_DELAY = 16_000;
/** Milliseconds after which a small script without any answer counts as lost. */
const SMALL_SCRIPT_TIMEOUT = 5000;

/**
 * Puts a script before all others of the page, and again whenever it gets lost on the way. `prepare` gets each element
 * first. A small script, which may run twice, is also asked for again when nothing comes at all.
 */
export function insertScriptElement(
  url: string,
  prepare?: (script: HTMLScriptElement) => void,
  isSmall = false,
  retryCount = 0,
): void {
  const script = document.createElement('script');
  // Browsers wait for an earlier request of the same address, even if it is never answered.
  script.src = isSmall && retryCount ? `${url}?retry=${retryCount}` : url;
  prepare?.(script);
  const parent = document.head || document.body;
  parent.insertBefore(script, parent.firstChild);
  const retry = () => insertScriptElement(url, prepare, isSmall, retryCount + 1);
  const retryAfter = replaceWhenLost(script, retry, retryCount);
  if (isSmall) retryAfter(SMALL_SCRIPT_TIMEOUT);
}

/** Puts a style sheet behind all others of the page's head, and again whenever it gets lost on the way. */
export function insertStylesheetLink(url: string, prepare: (link: HTMLLinkElement) => void, retryCount = 0): void {
  const link = document.createElement('link');
  link.rel = 'stylesheet';
  link.href = url;
  prepare(link);
  (document.head || document.body).appendChild(link);
  replaceWhenLost(link, () => insertStylesheetLink(url, prepare, retryCount + 1), retryCount);
}

/** Whoever takes the element out of the page has given the file up. */
function replaceWhenLost(element: HTMLElement, insertNext: () => void, retryCount: number) {
  let timer: number;
  const retryAfter = (patience: number) => {
    clearTimeout(timer);
    timer = window.setTimeout(
      () => {
        if (!element.parentNode) return;
        element.remove();
        insertNext();
      },
      patience + Math.min(FIRST_RETRY_DELAY * 2 ** retryCount, LAST_RETRY_DELAY),
    );
  };
  element.addEventListener('load', () => clearTimeout(timer));
  element.addEventListener('error', () => retryAfter(0));
  return retryAfter;
}
