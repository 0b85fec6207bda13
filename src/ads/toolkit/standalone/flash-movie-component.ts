/*
 * Wraps a Flash movie in a component: createDom makes the outer box, and enterDocument puts an
 * embed element with the movie into it. The attributes are read from the fields at that moment, so
 * flashVars, windowMode and scriptAccess must be set before the component is rendered. The size is
 * kept in fields of its own and can be set before or after that.
 */
import { passScriptUrl } from '../../../base/dom/trusted-texts';
import { buildQueryString } from '../../../base/net/query-strings';
import { DomComponent } from '../../../ui/dom-component';
import { FLASH_MIME_TYPE } from '../core/flash-plugin';

/** The element of a Flash movie. Each movie can add methods of its own. */
export type FlashMovieElement = HTMLEmbedElement & {
  readonly readyState?: unknown;
  PercentLoaded?(): number;
  readonly [method: string]: unknown;
};

const LOADED = 4;

/** Shows a Flash movie in the page. */
export class FlashMovieComponent extends DomComponent {
  /** Variables that the movie reads when it starts. */
  readonly flashVars = new Map<string, string>();
  windowMode = 'window';
  scriptAccess = 'sameDomain';
  private width = '';
  private height = '';

  constructor(
    private readonly movieUrl: string,
    ownerDocument?: Document,
  ) {
    super(ownerDocument);
  }

  override createDom(): void {
    super.createDom();
    this.element!.className = 'norb-ui-media-flash';
  }

  override enterDocument(): void {
    super.enterDocument();
    const movie = this.ownerDocument.createElement('embed');
    const attributes = {
      type: FLASH_MIME_TYPE,
      src: passScriptUrl(this.movieUrl),
      id: this.getId(),
      name: this.getId(),
      class: 'norb-ui-media-flash-object',
      flashvars: buildQueryString(Object.fromEntries(this.flashVars)),
      allowfullscreen: 'true',
      allownetworking: 'all',
      allowscriptaccess: this.scriptAccess,
      bgcolor: '#000000',
      quality: 'high',
      seamlesstabbing: 'false',
      wmode: this.windowMode,
    };
    for (const [name, value] of Object.entries(attributes)) movie.setAttribute(name, value);
    // Replaces an embed left from an earlier entry, so that the movie is the first child, where
    // getFlashObjectElement looks for it.
    this.element!.replaceChildren(movie);
    if (this.width && this.height) this.applySize();
  }

  /** Sets the size in pixels, if it is a number, or as a CSS length. */
  setSize(width: number | string, height: number | string): this {
    this.width = toLength(width);
    this.height = toLength(height);
    this.applySize();
    return this;
  }

  private applySize(): void {
    const { height, width } = this;
    // Without a movie, the size goes into a throwaway object, and enterDocument applies the stored
    // values later.
    Object.assign(this.getFlashObjectElement()?.style ?? {}, { width, height });
  }

  getFlashObjectElement(): FlashMovieElement | undefined {
    return (this.element?.firstElementChild as FlashMovieElement | null) ?? undefined;
  }

  isLoaded(): boolean {
    const movie = this.getFlashObjectElement();
    if (!this.isInDocument || !movie) return false;
    // One of three signs is enough, and the last is asked only if the movie has a PercentLoaded
    // method.
    return movie.readyState === 'complete' || movie.readyState === LOADED || movie.PercentLoaded?.() === 100;
  }
}

/**
 * 299.6 becomes '300px', while '50%' passes unchanged.
 */
const toLength = (size: number | string) => (typeof size === 'number' ? `${Math.round(size)}px` : size);
