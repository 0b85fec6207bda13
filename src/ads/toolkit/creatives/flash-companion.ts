/*
 * Shows a companion as a Flash movie: an `object` element with an `embed` element inside it, and a
 * link if the ad has an address to open. `buildElement` picks the movie or, for a hidden
 * companion, an empty box, and gives both the same size, id and treatment of clicks.
 */
import { FLASH_MIME_TYPE } from '../core/flash-plugin';
import { renderTemplateToElement, sanitizeTemplateMediaUrl } from '../core/templates';
import { CompanionCreative, type Size } from '../model/resource-creatives';
import { upgradeToHttpsIfAllowed } from '../tracking/tracking-urls';
import { makeImageContainer, makeLink } from './creative-templates';

/** A companion for the Flash plug-in of old browsers. */
export class FlashCompanionCreative extends CompanionCreative {
  /** Always puts a link over the movie, even if the movie can open the advertiser's page itself. */
  forceClickCapture = false;

  constructor(id: string, size: Size, creativeType: string | undefined, url: string) {
    super(id, size, 'Static', creativeType, url);
  }

  protected override buildElement(): HTMLElement {
    const element = renderTemplateToElement(this.isHidden() ? makeImageContainer(this) : this.makeMovieTemplate());
    element.style.width = `${this.width}px`;
    element.style.height = `${this.height}px`;
    element.id = this.elementId;
    // An empty box contains neither of these elements, so it gets no click handler.
    for (const part of Array.from(element.querySelectorAll<HTMLElement>('object, a'))) this.attachClickHandler(part);
    return element;
  }

  private makeMovieTemplate() {
    const { width, height, clickThroughUrl } = this;
    // Without an `apiFramework` the comparison is true as well, so clicks are captured. Only
    // "clicktag", in upper or lower case, leaves them to the movie.
    const isCaptured = this.forceClickCapture || this.apiFramework?.toLowerCase() !== 'clicktag';
    const movie = sanitizeTemplateMediaUrl(upgradeToHttpsIfAllowed(this.resource));
    // Encoded, because "&" and "=" separate the variables: "?b=1&c=2" becomes "%3Fb%3D1%26c%3D2".
    const flashVars = `clickTAG=${encodeURIComponent(clickThroughUrl ?? '')}`;
    const parameters = {
      movie,
      quality: 'high',
      wmode: 'transparent',
      AllowScriptAccess: 'never',
      FlashVars: flashVars,
    };
    // Repeats the address, window mode, script access and variables from `parameters`, because
    // `embed` takes them as attributes. Change both together.
    const embed = {
      tag: 'embed',
      attributes: {
        width,
        height,
        wmode: 'transparent',
        type: FLASH_MIME_TYPE,
        src: movie,
        allowscriptaccess: 'never',
        flashvars: flashVars,
      },
    };
    // `isCaptured` only adds a class to the box. Whether there is a link depends on
    // `clickThroughUrl` alone.
    return {
      tag: 'div',
      classes: ['flash-container', ...(isCaptured ? ['click-capture'] : [])],
      children: [
        clickThroughUrl ? makeLink(clickThroughUrl, { class: 'click-layer' }) : null,
        {
          tag: 'object',
          attributes: { classid: 'clsid:D27CDB6E-AE6D-11cf-96B8-444553540000', width, height },
          children: [
            ...Object.entries(parameters).map(([name, value]) => ({ tag: 'param', attributes: { name, value } })),
            embed,
          ],
        },
      ],
    };
  }
}
