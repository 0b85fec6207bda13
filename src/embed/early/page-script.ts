import { insertScriptElement } from '../../base/net/page-files';
import { PAGE_SCRIPT_PATIENCE } from '../../base/net/patience';
import { pageWindow } from '../../base/page/page-globals';
import { MissedMessages } from './missed-messages';

/** Loads the script of the frame's page, which the page has preloaded, and starts the player by it. */
export class PageScript {
  private readonly missed = new MissedMessages();

  constructor(private readonly nonce: string) {}

  load(): void {
    const { href } = document.querySelector<HTMLLinkElement>('[href*=www-embed-player]')!;
    const prepare = (script: HTMLScriptElement) => {
      script.nonce = this.nonce;
      // "load" fires when the script has loaded, even if that took a second try.
      script.addEventListener('load', () => this.start(), { once: true });
    };
    insertScriptElement(href, prepare, PAGE_SCRIPT_PATIENCE, () => 'writeEmbed' in window);
    this.missed.sayFirstWord();
  }

  private start(): void {
    pageWindow.writeEmbed();
    this.missed.repeat();
  }
}
