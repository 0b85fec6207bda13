import { pageWindow } from '../base/page/page-globals';

/**
 * Asks again for the script of the frame's page when it got lost on the way. Until that script brings the function of this
 * name, the page's last line calls this one. Behind a script without an answer the browser never gets to that line.
 */
export function rescuePageScript(): void {
  // Milliseconds until a silent script counts as lost. Host pages that know the frame wait longer before they load it again.
  let patience = 10_000;
  const askAgain = (isSilent?: boolean) => {
    if (pageWindow.writeEmbed !== askAgain) return;
    const { src, nonce } = document.querySelector<HTMLScriptElement>('[src*=www-embed-player]')!;
    // An answer that came after all would start the player twice.
    if (isSilent) stop();
    const onload = () => pageWindow.writeEmbed();
    document.body.append(Object.assign(document.createElement('script'), { src, nonce, onload }));
    setTimeout(askAgain, (patience *= 2), true);
  };
  pageWindow.writeEmbed = askAgain;
  setTimeout(askAgain, patience, true);
}
