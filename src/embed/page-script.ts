import { insertScriptElement } from '../base/net/page-files';
import { PAGE_SCRIPT_PATIENCE } from '../base/net/patience';
import { getConfigValueOrUndefined } from '../base/page/config-registry';
import { pageWindow } from '../base/page/page-globals';

/**
 * Brings the script of the frame's page, which the page has asked for ahead, and has it start the player. Host pages may
 * talk to the frame as soon as that has loaded: the script hears what came before it.
 */
export class PageScript {
  private readonly missed: MessageEvent[] = [];

  constructor(private readonly nonce: string) {
    window.addEventListener('message', this.keep);
  }

  private readonly keep = (event: MessageEvent) => this.missed.push(event);

  load(): void {
    const { href } = document.querySelector<HTMLLinkElement>('[href*=www-embed-player]')!;
    const prepare = (script: HTMLScriptElement) => {
      script.nonce = this.nonce;
      // Of a script that came late the page hears, too.
      script.addEventListener('load', () => this.start(), { once: true });
    };
    insertScriptElement(href, prepare, PAGE_SCRIPT_PATIENCE, () => 'writeEmbed' in window);
    // The phone app's page holds back its own scripts until then.
    if (getConfigValueOrUndefined('ENABLE_JS_API')) window.parent.postMessage('{}', '*');
  }

  private start(): void {
    window.removeEventListener('message', this.keep);
    pageWindow.writeEmbed();
    for (const event of this.missed) window.dispatchEvent(event);
  }
}
