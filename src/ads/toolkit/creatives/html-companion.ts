import { setFrameMarkup } from '../../../base/dom/trusted-texts';
import { cleanMarkup } from '../core/markup-cleaner';
import { CompanionCreative, type Size } from '../model/resource-creatives';

/** The message that a companion's frame sends to the page after each click. */
export const COMPANION_CLICK_MESSAGE = 'zuvio-companion-click';

/**
 * Comes before the ad's markup. Opens links in new windows, because the frame is too small, and reports clicks to the
 * page.
 */
const framePrelude = `<base target="_blank"><style>body{margin:0;overflow:hidden}</style><script>
addEventListener('click', ({ target }) => {
  const link = target.closest('a,area');
  if (link) link.target = /^https?:/.test(link.href) ? '_blank' : '_self';
  parent.postMessage('${COMPANION_CLICK_MESSAGE}', '*');
}, true);
</script>`;

/** A companion that consists of an ad server's markup. */
export class HtmlCompanionCreative extends CompanionCreative {
  constructor(id: string, size: Size, creativeType: string | undefined, markup: string) {
    super(id, size, 'Html', creativeType, markup);
  }

  /**
   * Whether there is anything to see. The player removes scripts, so markup that only consists of them has no content.
   */
  protected override hasContent(): boolean {
    const content = cleanMarkup(this.resource);
    return Boolean(content.textContent?.trim() || content.querySelector('img, iframe, hr, [bgcolor], [style]'));
  }

  /**
   * Returns the original markup with its scripts, in a frame that can't access the page. For the page around the
   * player.
   */
  override getHtml(): string {
    const frame = document.createElement('iframe');
    frame.setAttribute('frameborder', '0');
    frame.setAttribute('scrolling', 'no');
    frame.style.cssText = 'display:block;width:100%;height:100%';
    setFrameMarkup(frame, framePrelude + this.resource);
    return this.buildCreativeWrapper(frame, ...this.buildTrackingFrames()).outerHTML;
  }

  /** Builds the element for the player's own document, from the markup without scripts and other unsafe parts. */
  protected override buildElement(): HTMLElement {
    const content = document.createElement('div');
    content.append(cleanMarkup(this.resource));
    this.attachClickHandler(content);
    const wrapper = this.buildCreativeWrapper(content);
    // Cuts off what is larger than the companion: it could cover the player and take its clicks.
    if (this.width > 0 && this.height > 0) wrapper.style.overflow = 'hidden';
    return wrapper;
  }
}
