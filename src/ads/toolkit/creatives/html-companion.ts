import { passMarkup } from '../../../base/dom/trusted-texts';
import { cleanMarkup } from '../core/markup-cleaner';
import { CompanionCreative, type Size } from '../model/resource-creatives';

/** What the page around a companion's frame hears of each click in it. */
export const COMPANION_CLICK_MESSAGE = 'zuvio-companion-click';

/** Links open windows of their own: the frame is too small for the advertiser's page, and may not leave the page's. */
const framePrelude = `<base target="_blank"><style>body{margin:0;overflow:hidden}</style><script>
addEventListener('click', ({ target }) => {
  const link = target.closest('a,area');
  if (link) link.target = /^https?:/.test(link.href) ? '_blank' : '_self';
  parent.postMessage('${COMPANION_CLICK_MESSAGE}', '*');
}, true);
</script>`;

/** Markup that an ad server has written. */
export class HtmlCompanionCreative extends CompanionCreative {
  constructor(id: string, size: Size, creativeType: string | undefined, markup: string) {
    super(id, size, 'Html', creativeType, markup);
  }

  /** In the player, nothing is left of markup that only runs scripts. */
  protected override hasContent(): boolean {
    const content = cleanMarkup(this.resource);
    return Boolean(content.textContent?.trim() || content.querySelector('img, iframe, hr, [bgcolor], [style]'));
  }

  /** For the page around the player. Whole, and with its scripts, but in a frame that can't reach the page. */
  override getHtml(): string {
    const frame = document.createElement('iframe');
    frame.setAttribute('sandbox', 'allow-scripts allow-popups allow-popups-to-escape-sandbox');
    frame.setAttribute('frameborder', '0');
    frame.setAttribute('scrolling', 'no');
    frame.style.cssText = 'display:block;width:100%;height:100%';
    frame.srcdoc = passMarkup(framePrelude + this.resource);
    return this.buildCreativeWrapper(frame, ...this.buildTrackingFrames()).outerHTML;
  }

  /** For the player's own document. */
  protected override buildElement(): HTMLElement {
    const content = document.createElement('div');
    content.append(cleanMarkup(this.resource));
    this.attachClickHandler(content);
    const wrapper = this.buildCreativeWrapper(content);
    // Else it could lie over the player and take its clicks.
    if (this.width > 0 && this.height > 0) wrapper.style.overflow = 'hidden';
    return wrapper;
  }
}
