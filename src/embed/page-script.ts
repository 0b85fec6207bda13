import { insertScriptElement } from '../base/net/page-files';
import { PAGE_SCRIPT_PATIENCE } from '../base/net/patience';
import { pageWindow } from '../base/page/page-globals';

/** Brings the script of the frame's page, which the page has asked for ahead, and has it start the player. */
export function startPageScript(nonce: string): void {
  const { href } = document.querySelector<HTMLLinkElement>('[href*=www-embed-player]')!;
  const prepare = (script: HTMLScriptElement) => {
    script.nonce = nonce;
    // Of a script that came late the page hears, too.
    script.addEventListener('load', () => pageWindow.writeEmbed(), { once: true });
  };
  insertScriptElement(href, prepare, PAGE_SCRIPT_PATIENCE, () => 'writeEmbed' in window);
}
