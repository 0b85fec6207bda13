import type { DomHandler, DomListenerGroup, DomListenerRecord } from '../../../base/dom/dom-listener-group';
import { addUrlParams } from '../../../base/net/query-strings';
import { toWebUrl } from '../../../base/net/safe-urls';
import { flatMap } from '../../../base/values/flat-map';
import { MAX_TRACKING_FRAMES } from '../../../base/values/list-limits';
import { hasOwn } from '../../../base/values/own-properties';
import { getFlagIgnoreCase } from '../../boolean-flags';
import { adsSdkSettings } from '../core/settings';
import { AdClickSignalRecorder } from '../tracking/click-signals';
import { upgradeToHttpsIfAllowed } from '../tracking/tracking-urls';
import { Creative } from './creatives';
import type { VastAd } from './vast-ad';

/** One of the forms in which an ad server offers a companion, an overlay or an icon. */
export interface VastResource {
  readonly resourceType: 'Static' | 'IFrame' | 'Html';
  /** MIME type in lower case. */
  readonly creativeType?: string;
  /** An address or, for "Html", the markup. */
  readonly content: string;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

/** Returns the size as CSS. An unknown width or height is left out, and then depends on the content. */
export const describeSize = ({ width, height }: Size, prefix: '' | 'max-' = '') =>
  `${width > 0 ? `${prefix}width:${width}px;` : ''}${height > 0 ? `${prefix}height:${height}px` : ''}`;

export type CreativeKind = 'Flash' | 'Javascript' | 'Image' | 'Text' | 'Other';

const creativeKinds: Readonly<Record<string, CreativeKind>> = {
  'application/flash': 'Flash',
  'application/shockwave-flash': 'Flash',
  'application/x-shockwave-flash': 'Flash',
  'application/javascript': 'Javascript',
  'text/javascript': 'Javascript',
  'image/jpeg': 'Image',
  'image/jpg': 'Image',
  'image/png': 'Image',
  'image/gif': 'Image',
  text: 'Text',
};

export function getCreativeKind(creativeType: string | undefined): CreativeKind | undefined {
  if (!creativeType) return undefined;
  return hasOwn(creativeKinds, creativeType) ? creativeKinds[creativeType] : 'Other';
}

/** A creative that isn't a video. */
export abstract class ResourceCreative extends Creative {
  readonly id: string;
  readonly creativeKind: CreativeKind | undefined;
  apiFramework: string | undefined;
  clickTrackingUrls: string[] = [];

  constructor(
    id: string,
    protected readonly size: Size,
    /** Empty for a creative without content. */
    readonly resourceType: VastResource['resourceType'] | '',
    readonly creativeType: string | undefined,
    readonly resource: string,
  ) {
    super();
    this.id = id.trim() || `${Math.random().toString(36).slice(2)}_vak`;
    this.creativeKind = getCreativeKind(creativeType);
  }

  /**
   * Id for the creative's element. The prefix prevents that an ad server chooses the id of another element, or the name
   * of a global variable.
   */
  get elementId(): string {
    return `vak-${this.id}`;
  }

  get width(): number {
    return this.size.width;
  }

  get height(): number {
    return this.size.height;
  }

  override getMediaUrl(): string {
    return this.resource;
  }

  override getApiFramework(): string | undefined {
    return this.apiFramework;
  }

  override getJavaScriptVpaidUrl(): string | undefined {
    return this.getVpaidUrl('Javascript');
  }

  override getFlashVpaidUrl(): string | undefined {
    return this.getVpaidUrl('Flash');
  }

  private getVpaidUrl(kind: CreativeKind): string | undefined {
    return this.apiFramework === 'VPAID' && this.creativeKind === kind ? this.resource : undefined;
  }
}

/**
 * A companion beside or after the video, or an overlay on it. This class shows a page in a frame; subclasses show other
 * kinds of content.
 */
export class CompanionCreative extends ResourceCreative {
  /** False for an overlay. */
  isCompanion = false;
  /** Seconds that an overlay should stay, -1 if unknown. */
  minSuggestedDuration = -1;
  private readonly elements: { plain?: HTMLElement; fitted?: HTMLElement } = {};
  private listeners: DomListenerGroup | undefined;
  private records: DomListenerRecord[] = [];
  private readonly clickableElements: HTMLElement[] = [];
  private clickHandler: DomHandler = () => {};
  private viewHandler: DomHandler = () => {};

  /** Whether there is anything to see. A page in a frame needs a size from the ad server. */
  canBeSeen(): boolean {
    const { creativeKind, height, resourceType, width } = this;
    const hasOwnSize = resourceType === 'Html' || creativeKind === 'Image' || creativeKind === 'Text';
    return this.hasContent() && (hasOwnSize || (width > 0 && height > 0));
  }

  protected hasContent(): boolean {
    return this.resource !== '';
  }

  /**
   * Returns the creative's element, the same one in each call. A fitted element never gets larger than its container.
   */
  getElement(isFitted = false): HTMLElement {
    const form = isFitted ? 'fitted' : 'plain';
    const known = this.elements[form];
    if (known) return known;
    const element = this.buildElement(isFitted);
    element.append(...this.buildTrackingFrames());
    this.elements[form] = element;
    this.bind(element, 'creativeview');
    return element;
  }

  /** Call this before you measure the element in the page. Without a size from the ad server, its content counts. */
  fitToContent(): void {}

  getHtml(): string {
    return this.getElement().outerHTML;
  }

  hasFittedHtml(): boolean {
    return false;
  }

  /** Returns the element to be shown in the player itself. */
  getFittedElement(): HTMLElement {
    return this.getElement(this.hasFittedHtml());
  }

  /**
   * Sets the group in which the creative listens for clicks and views. Removes its listeners from the previous group.
   */
  setCreativeEventHandler(listeners: DomListenerGroup): void {
    for (const record of this.records) this.listeners?.unlisten(record);
    this.records = [];
    this.listeners = listeners;
    for (const element of this.clickableElements) this.bind(element, 'click');
    for (const element of Object.values(this.elements)) this.bind(element, 'creativeview');
  }

  setClickHandler(handler: DomHandler): void {
    this.clickHandler = handler;
  }

  setCreativeViewHandler(handler: DomHandler): void {
    this.viewHandler = handler;
  }

  /** Adds details of each click to the creative's links. `mask` selects the details. The caller disposes the result. */
  installClickSignals(mask: number): AdClickSignalRecorder {
    const links = this.clickableElements.map((element) => ({ element, kind: this.getClickKind(element) }));
    return new AdClickSignalRecorder(mask, this.getElement(), links);
  }

  /** Returns the ad network's code for the part that was clicked. */
  protected getClickKind(_link: Element): number {
    return 2;
  }

  /** Returns the addresses to call after a click: those of the creative, then those of its wrappers. */
  getChainClickTrackingUrls(): string[] {
    return flatMap(this.getCreativeChain(), ({ clickTrackingUrls }) => clickTrackingUrls);
  }

  /**
   * Returns the wrapper's matching creative. For an overlay, a creative of a base class is enough, because wrappers
   * often contain no details of overlays.
   */
  protected override findCounterpart(wrapper: VastAd): this | undefined {
    return this.isCompanion ? super.findCounterpart(wrapper) : this.findMatchingBaseCreative(wrapper);
  }

  protected buildElement(_isFitted: boolean): HTMLElement {
    const frame = document.createElement('iframe');
    for (const name of ['marginwidth', 'marginheight', 'hspace', 'vspace', 'frameborder'])
      frame.setAttribute(name, '0');
    frame.scrolling = 'no';
    frame.height = String(this.height);
    if (this.creativeKind !== 'Text') frame.width = String(this.width);
    // The address is encoded twice, because the page in the frame decodes it when it starts, and again when it opens
    // the link.
    const clickTag = this.clickThroughUrl?.trim() && { clickTAG: encodeURIComponent(this.clickThroughUrl) };
    const url = clickTag && this.resource ? addUrlParams(this.resource, clickTag) : this.resource;
    frame.src = toWebUrl(upgradeToHttpsIfAllowed(url));
    this.attachClickHandler(frame);
    return this.buildCreativeWrapper(frame);
  }

  /** Listens for clicks on the element. Does nothing if the creative has no link. */
  protected attachClickHandler(element: HTMLElement): void {
    if (!this.clickThroughUrl?.trim()) return;
    this.clickableElements.push(element);
    this.bind(element, 'click');
  }

  protected buildCreativeWrapper(...content: Node[]): HTMLElement {
    const wrapper = document.createElement('div');
    const width = this.creativeKind === 'Text' ? 0 : this.width;
    wrapper.style.cssText = `cursor:default;position:relative;z-index:1001;${describeSize({ width, height: this.height })}`;
    wrapper.id = this.elementId;
    wrapper.append(...content);
    return wrapper;
  }

  /** Whether the ad server wants an empty space in place of the creative. */
  protected isHidden(): boolean {
    return adsSdkSettings.servicePlayerMode && getFlagIgnoreCase(this.adParameters, 'hideMaster');
  }

  private bind(element: HTMLElement, eventName: 'click' | 'creativeview'): void {
    if (!this.listeners) return;
    const handler = (event: unknown) => (eventName === 'click' ? this.clickHandler(event) : this.viewHandler(event));
    this.records.push(this.listeners.listen(element, eventName, handler));
  }

  /**
   * Returns hidden frames that call the companion's tracking addresses, as soon as they load where the companion is
   * shown.
   */
  protected buildTrackingFrames(): HTMLElement[] {
    if (!this.isCompanion) return [];
    const entries = flatMap(['start', 'creativeview'], (eventName) => this.getChainTrackingEntries(eventName));
    return entries.slice(0, MAX_TRACKING_FRAMES).map(({ url }) => {
      const frame = document.createElement('iframe');
      frame.id = `iframe${Math.floor(Math.random() * 1e9)}`;
      frame.style.cssText = 'border:0;vertical-align:bottom;display:block;width:0;height:0';
      frame.setAttribute('frameborder', '0');
      frame.width = frame.height = '0';
      frame.src = toWebUrl(upgradeToHttpsIfAllowed(url));
      return frame;
    });
  }
}
