import { addElementClasses, setElementClass } from '../../../base/dom/element-classes';
import { ListenerGroup } from '../../../base/events/listener-group';
import { translateMessage } from '../../../base/page/message-table';
import { getElementBounds } from '../core/element-measures';
import { renderTemplateToElement } from '../core/templates';
import { makeLink } from '../creatives/creative-templates';
import type { ContextualAdUiSettings } from '../model/vast-extensions';
import { AdUiConfig } from './ad-ui-config';
import { fadeIn } from './css-transition';
import { SkipControl } from './skip-control';
import { div } from './template-parts';
import { TimedAdDisplay } from './timed-display';

type FullslotMode = 'endslate' | 'fullslot';

/** If the display isn't wider than this, in pixels, its controls are small. */
const SMALL_WIDTH = 400;
const SMALL_MARGIN = { x: 165, y: 65 };
/** Height of the controls below the ad, in pixels. */
const CONTROLS_HEIGHT = 65;
const MIN_TOP = 5;

interface FullslotOptions {
  readonly attribution?: { readonly url: string; readonly text: string };
  /** Shows the seconds until the display closes by itself. */
  readonly hasCountdown?: boolean;
}

/**
 * Fills the player with a picture or the like, after an ad's video or in place of it. Raises "skip" if the viewer
 * closes the display.
 */
export class FullslotAdDisplay extends TimedAdDisplay {
  private readonly skipControl: SkipControl;
  private readonly countdown: HTMLElement | undefined;
  /** Whether the display closes as soon as it can be skipped. */
  isSkipWanted = false;
  private readonly sources = this.registerDisposable(new ListenerGroup(this));

  /** `element` must contain the ad's content already. The controls are added to it. */
  constructor(
    private readonly element: HTMLElement,
    private readonly settings: ContextualAdUiSettings,
    private readonly mode: FullslotMode,
    { attribution, hasCountdown }: FullslotOptions = {},
  ) {
    super(settings.displaySeconds);
    addElementClasses(element, [mode]);
    const config = new AdUiConfig();
    config.skipOffset = { value: settings.skipAfterSeconds, isPercent: false };
    this.skipControl = this.registerDisposable(new SkipControl(config, element));
    if (attribution?.text) {
      const link = makeLink(attribution.url, { class: 'fullslot-attribution-button', text: '{{text}}' });
      element.appendChild(renderTemplateToElement(link, { text: attribution.text }));
    }
    if (!hasCountdown) return;
    this.countdown = element.appendChild(renderTemplateToElement(div('fullslot-autoclose')));
    this.showProgress(0);
  }

  override start(): void {
    if (this.mode === 'endslate') this.fitEndSlate();
    else this.fitCreative();
    this.skipControl.update(0, this.duration);
    this.registerDisposable(fadeIn(this.element, this.settings.thirdCount)).play();
    this.sources.removeAll();
    this.sources.listen(this.skipControl, ['skip', 'PUBLISHER_INVOKED_SKIP'], () => {
      this.pause();
      this.dispatchEvent('skip');
    });
    this.sources.listen(this.skipControl, 'skipshown', () => {
      if (this.isSkipWanted) this.skipControl.skip();
    });
    super.start();
  }

  /** Closes the display, at once or as soon as it can be skipped. */
  skip(): void {
    this.isSkipWanted = true;
    this.skipControl.skip();
  }

  private fitEndSlate(): void {
    this.setSmall(getElementBounds(this.element).width <= SMALL_WIDTH);
  }

  private fitCreative(): void {
    const child = this.element.firstElementChild as HTMLElement;
    const outer = getElementBounds(this.element);
    const inner = getElementBounds(child);
    const height = outer.height - inner.height;
    const isLow = height / 2 <= SMALL_MARGIN.y;
    setElementClass(this.element, 'fullslotAdUi-mobile', isLow);
    this.setSmall(isLow && (outer.width - inner.width) / 2 <= SMALL_MARGIN.x);
    child.style.top = `${Math.max(MIN_TOP, Math.floor((height - CONTROLS_HEIGHT) / 2))}px`;
  }

  private setSmall(isSmall: boolean): void {
    setElementClass(this.element, 'videoAdUi-mobile', isSmall);
  }

  protected showProgress(elapsed: number): void {
    this.skipControl.update(elapsed, this.duration);
    if (!this.countdown) return;
    const xSeconds = formatCloseCountdown(this.duration - elapsed);
    this.countdown.textContent = translateMessage('Ad will close in {$xSeconds}', { xSeconds });
  }

  /** Returns the position in pixels, from the top left corner of the display. */
  getSkipButtonPosition(): { x: number; y: number } {
    const button = this.element.querySelector('.videoAdUiSkipButton');
    if (!button) return { x: 0, y: 0 };
    const outer = getElementBounds(this.element);
    const { left, top } = getElementBounds(button);
    return { x: left - outer.left, y: top - outer.top };
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.element.textContent = '';
  }
}

const formatCloseCountdown = (seconds: number) => `0:${String(Math.max(Math.ceil(seconds), 0)).padStart(2, '0')}`;
