import { insertScriptElement } from '../../base/net/page-files';
import { PAGE_SCRIPT_PATIENCE } from '../../base/net/patience';
import { pageWindow } from '../../base/page/page-globals';
import { MissedMessages } from './missed-messages';

/** Brings the script of the frame's page, which the page has asked for ahead, and has it start the player. */
export class PageScript {
  private readonly missed = new MissedMessages();

  constructor(private readonly nonce: string) {}

  load(): void {
    const { href } = document.querySelector<HTMLLinkElement>('[href*=www-embed-player]')!;
    const prepare = (script: HTMLScriptElement) => {
      script.nonce = this.nonce;
      // Of a script that came late the page hears, too.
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
