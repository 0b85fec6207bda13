import { setFrameMarkup } from '../../../base/dom/trusted-texts';
import { cleanMarkup } from '../core/markup-cleaner';
import { CompanionCreative, type Size } from '../model/resource-creatives';
import { UnsizedContent } from './unsized-content';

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
  private isVisible: boolean | undefined;
  private unsizedContent: UnsizedContent | undefined;

  constructor(id: string, size: Size, creativeType: string | undefined, markup: string) {
    super(id, size, 'Html', creativeType, markup);
  }

  /**
   * Whether there is anything to see. The player removes scripts, so markup that only consists of them has no content.
   */
  protected override hasContent(): boolean {
    this.isVisible ??= isVisible(cleanMarkup(this.resource));
    return this.isVisible;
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
    else this.cutOffAroundContent(wrapper, content);
    return wrapper;
  }

  /**
   * Gives a companion of unknown size that of its content, and cuts off what is further away. Shadows and buttons at its
   * edges stay.
   */
  private cutOffAroundContent(wrapper: HTMLElement, content: HTMLElement): void {
    Object.assign(wrapper.style, { clipPath: 'inset(-20px)', animation: 'vak-shown 1ms' });
    content.style.display = 'flow-root';
    this.unsizedContent = new UnsizedContent(content);
    // The animation starts whenever the companion appears, also if its player was hidden before.
    wrapper.addEventListener('animationstart', () => this.fitToContent());
  }

  override fitToContent(): void {
    this.unsizedContent?.fit();
  }
}

const isVisible = (content: DocumentFragment) =>
  Boolean(content.textContent?.trim() || content.querySelector('img, iframe, hr, [bgcolor], [style]'));
