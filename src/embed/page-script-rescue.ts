import { FIRST_RETRY_DELAY, LAST_RETRY_DELAY, PAGE_SCRIPT_PATIENCE } from '../base/net/patience';
import { pageWindow } from '../base/page/page-globals';

/**
 * Asks again for the script of the frame's page when it got lost on the way. Until that script brings the function of this
 * name, the page's last line calls this one. Behind a script without an answer the browser never gets to that line.
 */
export function rescuePageScript(): void {
  let patience = PAGE_SCRIPT_PATIENCE;
  let delay = 0;
  let count = 0;
  const askAgain = (isSilent?: boolean) => {
    if (pageWindow.writeEmbed !== onLost) return;
    const { src, nonce } = document.querySelector<HTMLScriptElement>('[src*=www-embed-player]')!;
    if (isSilent) {
      // An answer that came after all would start the player twice.
      stop();
      patience *= 2;
    }
    const script = document.createElement('script');
    // The browser may have kept a broken answer.
    Object.assign(script, { src: `${src}?retry=${++count}`, nonce, onload: start, onerror: start });
    document.body.append(script);
    timer = setTimeout(askAgain, patience, true);
  };
  let timer = setTimeout(askAgain, patience, true);
  const start = () => pageWindow.writeEmbed();
  // An empty or broken script comes like a whole one.
  const onLost = () => {
    clearTimeout(timer);
    timer = setTimeout(askAgain, delay);
    delay = Math.min(delay * 2 || FIRST_RETRY_DELAY, LAST_RETRY_DELAY);
  };
  pageWindow.writeEmbed = onLost;
}
