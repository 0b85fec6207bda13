/** Milliseconds before a lost script is asked for again; each further time takes twice as long. */
const firstRetryDelay = 500;
const longestRetryDelay = 16_000;
/** Milliseconds after which a script without any answer counts as lost. */
const answerTimeout = 5000;

/**
 * Puts a script before all others of the page, and again when it gets lost on the way. One that was only late comes
 * twice then. `prepare` gets each element first.
 */
export function insertPageScript(url: string, prepare?: (script: HTMLScriptElement) => void, retryCount = 0): void {
  const script = document.createElement('script');
  // Browsers wait for an earlier request of the same address, even if it is never answered.
  script.src = retryCount ? `${url}?retry=${retryCount}` : url;
  prepare?.(script);
  const retry = () => {
    script.onerror = null;
    script.remove();
    insertPageScript(url, prepare, retryCount + 1);
  };
  const retryDelay = Math.min(firstRetryDelay * 2 ** retryCount, longestRetryDelay);
  const timeout = setTimeout(retry, answerTimeout + retryDelay);
  script.onload = () => clearTimeout(timeout);
  script.onerror = () => {
    clearTimeout(timeout);
    setTimeout(retry, retryDelay);
  };
  const first = document.getElementsByTagName('script')[0];
  first.parentNode!.insertBefore(script, first);
}
