/** Milliseconds before a lost file is asked for again; each further time takes twice as long. */
const FIRST_RETRY_DELAY = 500;
const LAST_RETRY_DELAY = 16_000;
/** Milliseconds after which a small file without any answer counts as lost. */
export const SMALL_FILE_PATIENCE = 5000;
/** A large one has more time: on slow networks the player core takes about five times as long as the page around it. */
const LARGE_FILE_PATIENCE = 8000;
const LARGE_FILE_RATIO = 8;

/** `pageEnd`: when the page had its own script, in case that came after the page. */
export function getLargeFilePatience(pageEnd?: number): number {
  const { responseStart, domInteractive } = performance.timing;
  const pageTime = (pageEnd || domInteractive || Date.now()) - responseStart || 0;
  return Math.max(LARGE_FILE_PATIENCE, LARGE_FILE_RATIO * pageTime);
}

/**
 * Puts a script before all others of the page, and asks for it again whenever it gets lost on the way. `prepare` gets
 * the element first. A script of this player may have a `patience`: then it is also asked for again when nothing comes.
 */
export function insertScriptElement(
  url: string,
  prepare?: (script: HTMLScriptElement) => void,
  patience?: number,
): void {
  requestFile(url, patience, (address, first?: HTMLScriptElement) => {
    const script = document.createElement('script');
    script.src = address;
    if (first) script.nonce = first.nonce;
    else prepare?.(script);
    const parent = document.head || document.body;
    return parent.insertBefore(script, parent.firstChild);
  });
}

/** Puts a style sheet behind all others of the page's head, and asks for it again like for a script. */
export function insertStylesheetLink(url: string, prepare: (link: HTMLLinkElement) => void): void {
  requestFile(url, getLargeFilePatience(), (address, first?: HTMLLinkElement) => {
    const link = document.createElement('link');
    link.rel = 'stylesheet';
    link.href = address;
    if (!first) prepare(link);
    return (document.head || document.body).appendChild(link);
  });
}

/**
 * Each try is an element of its own, and the first answer counts. The page knows only the first element, which hears of
 * it; whoever takes that one out of the page has given the file up.
 */
function requestFile<FileElement extends HTMLElement>(
  url: string,
  patience: number | undefined,
  insert: (address: string, first?: FileElement) => FileElement,
): void {
  const tries: FileElement[] = [];
  let timer: number;
  const ask = () => {
    const count = tries.length;
    // Browsers wait for an earlier request of the same address, even if it is never answered.
    const element = insert(patience && count ? `${url}?retry=${count}` : url, tries[0]);
    tries.push(element);
    const [first] = tries;
    const retryAfter = (delay: number) => {
      clearTimeout(timer);
      timer = window.setTimeout(
        () => first.parentNode && ask(),
        delay + Math.min(FIRST_RETRY_DELAY * 2 ** count, LAST_RETRY_DELAY),
      );
    };
    element.addEventListener('load', () => {
      clearTimeout(timer);
      // A script of this player that finds the mark on its element does nothing.
      for (const other of tries) if (other !== element) other.dataset.loaded = 'true';
      if (element !== first) first.dispatchEvent(new Event('load'));
    });
    element.addEventListener('error', () => {
      if (element === tries[tries.length - 1] && !element.dataset.loaded) retryAfter(0);
    });
    if (patience) retryAfter(patience);
  };
  ask();
}
