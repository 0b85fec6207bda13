import type { QueryValues } from '../../base/net/query-strings';
import { isServicePage } from '../../base/net/trusted-urls';
import { nowMs } from '../../base/page/page-clock';
import { openWindow } from '../../base/page/page-navigation';
import { PlayerElement } from '../../controls/player-element';
import type { UiElement, UiTemplate } from '../../ui/ui-component';
import { type Annotation, type AnnotationLink, getOpenUrlLink, toNumber, toRecord } from './annotation';
import { CueActions } from './cue-actions';
import { reportClicked, toVisualElement } from './element-reports';
import type { OverlayContext } from './overlay-context';

/** A link, and what to report about a click on it. */
export interface LinkAction {
  readonly link: AnnotationLink | null;
  readonly logData: string;
  /** Passed to the page that the link opens. */
  readonly sessionData: QueryValues;
  readonly trackingUrls?: readonly string[];
  readonly engageType?: number;
}

/** Something that an annotation shows over the video. */
export class CustomOverlay extends PlayerElement {
  private shownTime = 0;
  protected readonly cues = this.registerDisposable(new CueActions(this.api, this.context.playerType));

  constructor(
    protected readonly context: OverlayContext,
    template: UiTemplate,
  ) {
    super(context.api, template);
  }

  protected markShown(): void {
    this.shownTime = nowMs();
  }

  /**
   * Calls `onEnter` and `onExit` when playback enters and leaves a part of the video. `start` and `end` are
   * milliseconds.
   */
  protected addOverlayCueRange(start: number, end: number, id: string, onEnter: () => void, onExit?: () => void): void {
    this.cues.add({ id, start, end, onEnter, onExit });
  }

  /**
   * Makes a click on the element open the link. `owner`: the component that contains the element. The listener is
   * removed with that component.
   */
  bindLinkClick(element: Element, action: LinkAction, owner: UiElement = this): void {
    if (action.link) owner.listenOn(element, 'click', (event: Event) => this.onLinkClick(action, event));
  }

  onLinkClick(action: LinkAction, event: Event): void {
    event.stopPropagation();
    event.preventDefault();
    this.navigateLink(action);
  }

  private navigateLink({ link, logData, sessionData, trackingUrls, engageType }: LinkAction): void {
    if (!link) return;
    const navigate = () => {
      if (link.pauseOnNavigation) this.api.pauseVideo();
      openWindow(link.value, isInPage ? '_top' : undefined, sessionData);
    };
    const isInPage = link.target === 'current';
    // Opens a new window at once, because browsers allow that only during the click. If the link replaces the page, the
    // reports are sent first.
    if (!isInPage) navigate();
    const interval = { interval: Math.round(nowMs() - this.shownTime) };
    const { logger } = this.context;
    logger.logAnnotationClicked(logData, isInPage ? navigate : undefined, interval, trackingUrls, engageType);
    if (!isServicePage(link.value)) reportClicked(toVisualElement(sessionData.itct));
  }
}

/** Types of the "engage" pings for clicks on promotions. Keys are the promotions' styles. */
const engageTypes: Readonly<Record<string, number>> = { cta: 6, video: 7, playlist: 7 };

/** An annotation that shows and hides at its times in the video. */
export abstract class CustomAnnotation extends CustomOverlay {
  protected readonly data = this.annotation.data;
  protected readonly action: LinkAction = {
    link: getOpenUrlLink(this.annotation),
    logData: this.annotation.logData,
    sessionData: toRecord(this.data.session_data),
    engageType: engageTypes[this.annotation.style],
  };

  constructor(
    context: OverlayContext,
    protected readonly annotation: Annotation,
  ) {
    super(context, { tag: 'div', classes: ['annotation', 'annotation-type-custom'] });
    super.hide();
  }

  /** Makes the annotation show and hide at its times. Called once it is in the player. */
  follow(): void {
    const start = toNumber(this.data.start_ms, Number.NaN);
    const end = toNumber(this.data.end_ms, Number.NaN);
    if (!(end > start)) return;
    this.addOverlayCueRange(
      start,
      end,
      this.annotation.id,
      () => this.show(),
      () => this.hide(),
    );
  }
}
