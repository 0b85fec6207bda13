import { MAX_SHOWN_LENGTH } from '../../../base/dom/html-text';
import { Disposable } from '../../../base/events/disposable';
import { EventPublisher } from '../../../base/events/event-publisher';
import { isServicePage } from '../../../base/net/trusted-urls';
import { MAX_SHOWN_ANNOTATIONS } from '../../../base/values/list-limits';
import { getPlayerRootElement } from '../../../player/modules/player-facade';
import { PlayerListeners } from '../../../player/modules/player-listeners';
import { Layer } from '../../../player/view/layers';
import { UiElement } from '../../../ui/ui-component';
import { firstRegion, getOpenUrlLink, getRegions, type LegacyAnnotation } from '../annotation';
import { isInPlayerLink, openAnnotationLink } from '../annotation-links';
import { type CueAction, CueActions } from '../cue-actions';
import type { OverlayContext } from '../overlay-context';
import type { AnnotationTopics } from './annotation-bus';
import { AnnotationController, type ControllerHost } from './annotation-controller';
import { AnnotationView, type ViewContext } from './annotation-view';
import { getConditionTopic } from './trigger-evaluator';

const MARKER = 'marker';

/** The notes, bubbles, highlights and markers of one video: shows them, and handles clicks on them. */
export class LegacyAnnotations extends Disposable implements ControllerHost, ViewContext {
  readonly api = this.context.api;
  readonly bus = this.registerDisposable(new EventPublisher<AnnotationTopics>());
  private readonly root = getPlayerRootElement(this.api);
  private readonly controllers = new Map<string, AnnotationController>();
  private readonly shown = new Set<AnnotationController>();
  private readonly cues = this.registerDisposable(new CueActions(this.api, this.context.playerType));
  private readonly picture = this.registerDisposable(
    new UiElement({ tag: 'div', classes: ['zvp-iv-video-content', 'video-legacy-annotations'] }),
  );
  readonly layer = this.picture.element;
  video = this.root.computeVideoContentRect();
  playerSize = this.root.computePlayerSize();

  constructor(private readonly context: OverlayContext) {
    super();
    const playerEvents = this.registerDisposable(new PlayerListeners(this.api));
    for (const event of ['resize', 'onVideoAreaChange'] as const) playerEvents.listen(event, () => this.updateLayout());
    playerEvents.listen('onShowControls', () => this.publishTriggerCondition('playerControlShow', true));
    playerEvents.listen('onHideControls', () => this.publishTriggerCondition('playerControlShow', false));
    const { bus } = this;
    bus.subscribe('annotationMouseOver', ({ id }) => this.publishTriggerCondition('rollOver', true, id));
    bus.subscribe('annotationMouseOut', ({ id }) => this.publishTriggerCondition('rollOver', false, id));
    bus.subscribe('annotationClick', (annotation) => this.onAnnotationClick(annotation));
    bus.subscribe('annotationClose', (annotation) => this.onAnnotationClose(annotation));
    this.root.insertIntoPlayerLayer(this.layer, Layer.Overlay);
    this.updateLayout();
  }

  /** Shows or hides all annotations. Uses `visibility`, so that hidden texts can still be measured. */
  setShown(shown: boolean): void {
    this.layer.style.visibility = shown ? '' : 'hidden';
  }

  /** Measures picture and player once, for all views. */
  private updateLayout(): void {
    this.video = this.root.computeVideoContentRect();
    this.playerSize = this.root.computePlayerSize();
    const { left, top, width, height } = this.video;
    const { style } = this.layer;
    style.left = `${left}px`;
    style.top = `${top}px`;
    style.width = `${width}px`;
    style.height = `${height}px`;
    for (const controller of this.controllers.values()) controller.layoutAnnotationView();
  }

  // Adding annotations

  /**
   * Adds annotations, or replaces those with the same ids. `isTimed`: whether they show at their times in the video. On
   * editor pages, only their triggers show them.
   */
  addAnnotations(annotations: readonly LegacyAnnotation[], isTimed: boolean): void {
    const added = new Map<string, LegacyAnnotation>();
    for (const annotation of annotations.filter(canBeShown)) {
      const { id } = annotation;
      const replaced = this.controllers.get(id);
      if (replaced) this.shown.delete(replaced);
      replaced?.dispose();
      this.controllers.set(id, new AnnotationController(this, annotation));
      added.set(id, annotation);
    }
    if (!isTimed) return;
    const actions = [...added.values()].map((annotation) => this.describeTime(annotation)).filter((action) => !!action);
    this.cues.add(...actions);
  }

  createAnnotationView(annotation: LegacyAnnotation): AnnotationView | null {
    const region = firstRegion(annotation);
    return region && annotation.type !== MARKER ? new AnnotationView(this, annotation, region) : null;
  }

  hasRoom(): boolean {
    let length = 0;
    for (const { annotation } of this.shown) if (annotation.type !== MARKER) length += annotation.text.length;
    return this.shown.size < MAX_SHOWN_ANNOTATIONS && length < MAX_SHOWN_LENGTH;
  }

  findAnnotation(id: string): LegacyAnnotation | undefined {
    return this.controllers.get(id)?.annotation;
  }

  // Time

  /**
   * Returns the action that shows the annotation from the time of its first region to the time of its last. Returns
   * null if these times are missing or invalid.
   */
  private describeTime(annotation: LegacyAnnotation): CueAction | null {
    const times = getRegions(annotation).map(({ t }) => t * 1000);
    const [start, end] = [times[0], times[times.length - 1]];
    if (times.length < 2 || (start <= 0 && end <= 0) || end < start) return null;
    const { id, text, type } = annotation;
    const marker = type === MARKER && { style: 'zvp-chapter-marker', tooltip: text, visible: true };
    // The range starts a millisecond late, because playback enters a range at 0 before the viewer sees anything.
    const shift = start === 0 ? 1 : 0;
    return {
      id,
      start: start + shift,
      end: end + shift,
      ...marker,
      onEnter: () => this.onAnnotationCueEnter(id),
      onExit: () => this.controllers.get(id)?.scheduleAnnotationHide(),
    };
  }

  private onAnnotationCueEnter(id: string): void {
    const controller = this.controllers.get(id);
    if (!controller || controller.closed) return;
    controller.scheduleAnnotationShow();
    this.context.logger.logAnnotationShown(controller.annotation.logData);
  }

  // Triggers and actions

  private publishTriggerCondition(state: string, holds: boolean, id?: string): void {
    this.bus.publish(getConditionTopic(state, id), holds);
  }

  onShownOrHidden(controller: AnnotationController): void {
    const { annotation, isVisible } = controller;
    if (isVisible) this.shown.add(controller);
    else this.shown.delete(controller);
    this.publishTriggerCondition('shown', isVisible, annotation.id);
    this.runAnnotationActions(annotation, isVisible ? 'shown' : 'hidden');
  }

  private runAnnotationActions(annotation: LegacyAnnotation, trigger: string): void {
    const isClick = trigger === 'click' || trigger === 'close';
    for (const { type, trigger: expected, link } of annotation.actions) {
      if (type !== 'openUrl' || expected !== trigger || !link) continue;
      // Without a click, the viewer's page stays, or is replaced by one of the service.
      if (isClick || isServicePage(link.value)) openAnnotationLink(this.api, annotation, link);
    }
  }

  private onAnnotationClick(annotation: LegacyAnnotation): void {
    const link = getOpenUrlLink(annotation);
    if (!link) return;
    const { logger } = this.context;
    const act = () => this.runAnnotationActions(annotation, 'click');
    // Acts at once if the page stays: browsers allow a new window only during the click. If a link replaces the page,
    // the reports are sent first.
    const staysOnPage = link.target === 'new' || isInPlayerLink(this.api, link);
    if (staysOnPage) act();
    logger.logAnnotationClicked(annotation.logData, staysOnPage ? undefined : act);
  }

  private onAnnotationClose(annotation: LegacyAnnotation): void {
    const controller = this.controllers.get(annotation.id);
    if (!controller) return;
    controller.closed = true;
    controller.scheduleAnnotationHide();
    this.context.logger.logAnnotationClosed(annotation.logData);
    this.runAnnotationActions(annotation, 'close');
    this.publishTriggerCondition('closed', true, annotation.id);
  }

  protected override releaseResources(): void {
    for (const controller of this.controllers.values()) controller.dispose();
    this.controllers.clear();
    super.releaseResources();
  }
}

/** Returns false for a text without a style, because it can't be drawn. */
function canBeShown({ style, type }: LegacyAnnotation): boolean {
  return type !== 'text' || Boolean(style);
}
