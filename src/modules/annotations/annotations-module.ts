import { setElementClass } from '../../base/dom/element-classes';
import { parseXmlDocument } from '../../base/dom/xml-documents';
import { logVisualElementAttach } from '../../base/logging/screen-logging';
import { getCurrentCsn } from '../../base/logging/screen-state';
import { getRootVisualElement } from '../../base/logging/visual-elements';
import { MAX_ANNOTATIONS, MAX_CARDS } from '../../base/values/list-limits';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import type { AnnotationsModule as AnnotationsModuleContract } from '../../player/modules/module-types';
import { getPlayerConfig, getPlayerRootElement, getPresentingPlayerState } from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { PlayerModule } from '../../player/modules/player-module';
import { type PlayerState, StateFlag } from '../../player/state/player-state';
import { Layer } from '../../player/view/layers';
import { UiElement } from '../../ui/ui-component';
import type { Annotation, LegacyAnnotation } from './annotation';
import { parseAnnotation } from './annotation-parser';
import { AnnotationRequests } from './annotation-requests';
import { BrandingAnnotation } from './branding';
import { CardsDrawer, OPENED_BY_ITSELF } from './cards/cards-drawer';
import type { CustomAnnotation } from './custom-overlay';
import { toVisualElement } from './element-reports';
import { addIconStyles } from './icon-styles';
import { IvEventLogger } from './iv-event-logger';
import { LegacyAnnotations } from './legacy/legacy-annotations';
import type { AnnotationsHost, CardTeaser, OverlayContext } from './overlay-context';
import { PromotionAnnotation } from './promotion';

/** Player styles of editor pages, where creators edit annotations. These pages pass the annotations to the module. */
const editorStyles: readonly (string | null)[] = ['annotation-editor', 'live-dashboard'];

/** Fetches the video's annotations, and passes each to the handler of its type. */
export class AnnotationsModule extends PlayerModule implements AnnotationsModuleContract, AnnotationsHost {
  private readonly config = getPlayerConfig(this.api);
  private readonly root = getPlayerRootElement(this.api);
  private readonly logger = new IvEventLogger(this.api);
  private readonly playerContent = this.registerDisposable(
    new UiElement({ tag: 'div', classes: ['zvp-player-content', 'zvp-iv-player-content'] }),
  );
  private readonly customAnnotations = new Map<string, CustomAnnotation>();
  private requests: AnnotationRequests | null = null;
  private drawer: CardsDrawer | null = null;
  private legacyAnnotations: LegacyAnnotations | null = null;

  /**
   * Adds an annotation to the player. Keys are types of annotations. All other types are shown on the picture itself.
   */
  private readonly handlers = new Map<string, (annotation: Annotation) => void>([
    ['branding', (annotation) => this.addBranding(annotation)],
    ['promotion', (annotation) => this.addPromotion(annotation)],
    ['card', (annotation) => this.getOrCreateDrawer().addCard(annotation)],
    ['drawer', (annotation) => this.getOrCreateDrawer().applyDrawerSettings(annotation)],
  ]);

  constructor(api: PlayerModuleApi) {
    super(api);
    this.addDisposeCallback(addIconStyles());
    this.updateVisibility(getPresentingPlayerState(api));
    this.root.insertIntoPlayerLayer(this.playerContent.element, Layer.Overlay);
    this.registerDisposable(new PlayerListeners(api)).listen('presentingplayerstatechange', ({ state }) =>
      this.followState(state),
    );
    const { vastInfoCards } = this.config;
    const key = vastInfoCards.subscribe('vast_info_card_add', (videoId) => this.onVastInfoCardAdded(videoId));
    this.addDisposeCallback(() => vastInfoCards.unsubscribeByKey(key));
    if (this.shouldLoadAtOnce()) this.load();
  }

  private shouldLoadAtOnce(): boolean {
    const videoData = this.api.getVideoData();
    const policy = this.config.annotationsLoadPolicy ?? videoData?.ivLoadPolicy;
    if (policy === 1 && !videoData?.waitForVastInfoCardsXml) return true;
    return Boolean(videoData?.videoId && this.config.vastInfoCards.get(videoData.videoId));
  }

  override load(): void {
    super.load();
    this.requests?.dispose();
    this.requests = new AnnotationRequests(this.api, (document) => this.processAnnotationDocument(document, true));
    this.requests.fetchAll();
    this.publish('loaded');
  }

  override unload(): void {
    this.logger.logAnnotationsUnload();
    this.requests?.dispose();
    this.requests = null;
    this.removeAnnotations();
    super.unload();
    this.publish('unloaded');
  }

  private removeAnnotations(): void {
    for (const annotation of this.customAnnotations.values()) annotation.dispose();
    this.customAnnotations.clear();
    this.drawer?.dispose();
    this.drawer = null;
    this.legacyAnnotations?.dispose();
    this.legacyAnnotations = null;
    this.raiseCardStateChange();
    setElementClass(this.root.element, 'iv-module-loaded', false);
  }

  /**
   * Also removes annotations if the module was never loaded: editor pages can add them by `loadCustomAnnotationsXml`.
   */
  protected override releaseResources(): void {
    this.removeAnnotations();
    super.releaseResources();
  }

  private onVastInfoCardAdded(videoId: string): void {
    if (videoId !== this.api.getVideoData()?.videoId) return;
    if (this.loaded) this.requests?.fetchAdCards();
    else this.load();
  }

  private followState(state: PlayerState): void {
    this.updateVisibility(state);
    if (!state.hasStateFlag(StateFlag.Ended)) return;
    if (this.api.getPresentingPlayerType() !== PlayerTypes.Ad) this.setDrawerOpen(false);
    this.raiseTeaserEvent();
  }

  /**
   * Shows or hides the annotations. Also called if the module hasn't loaded, because editor pages can add annotations
   * without loading it.
   */
  private updateVisibility(state: PlayerState): void {
    const isShown = !state.isNotStarted() && !state.hasStateFlag(StateFlag.PausedByPage);
    this.playerContent.setComponentVisible(isShown);
    this.legacyAnnotations?.setShown(isShown);
  }

  // The document that lists the annotations

  /**
   * Adds all annotations of the document. `isTimed`: whether annotations on the picture show at their times in the
   * video.
   */
  private processAnnotationDocument(document: Document, isTimed = false): void {
    this.logDocumentVisualElement(document);
    const onPicture: LegacyAnnotation[] = [];
    const counts = new Map<string, number>();
    for (const element of Array.from(document.getElementsByTagName('annotation'))) {
      try {
        const annotation = parseAnnotation(element);
        if (!annotation) continue;
        const { type } = annotation;
        const handler = this.handlers.get(type);
        const count = (counts.get(type) ?? 0) + 1;
        counts.set(type, count);
        if (!handler) onPicture.push(annotation);
        else if (count <= MAX_CARDS) handler(annotation);
      } catch {
        // Skips an annotation that can't be read.
      }
    }
    if (onPicture.length) {
      this.getOrCreateLegacyAnnotations().addAnnotations(onPicture.slice(0, MAX_ANNOTATIONS), isTimed);
    }
    setElementClass(this.root.element, 'iv-module-loaded', true);
  }

  private logDocumentVisualElement(document: Document): void {
    const element = toVisualElement(document.getElementsByTagName('annotations')[0]?.getAttribute('itct'));
    const csn = getCurrentCsn();
    const parent = getRootVisualElement();
    if (csn && parent && element) logVisualElementAttach(csn, parent, [element]);
  }

  private createContext(): OverlayContext {
    const { api, logger } = this;
    return { api, host: this, logger, videoData: api.getVideoData()!, playerType: api.getPresentingPlayerType() };
  }

  private getOrCreateDrawer(): CardsDrawer {
    if (!this.drawer) {
      this.drawer = new CardsDrawer(this.createContext());
      this.root.insertIntoPlayerLayer(this.drawer.element, Layer.Panel);
    }
    return this.drawer;
  }

  private getOrCreateLegacyAnnotations(): LegacyAnnotations {
    if (!this.legacyAnnotations) {
      this.legacyAnnotations = new LegacyAnnotations(this.createContext());
      this.updateVisibility(getPresentingPlayerState(this.api));
    }
    return this.legacyAnnotations;
  }

  private addBranding(annotation: Annotation): void {
    // If `showWatermark` is set, the controls show the service's own watermark, so the channel's isn't added.
    if (this.config.showWatermark) return;
    const branding = new BrandingAnnotation(this.createContext(), annotation);
    branding.attachTo(this.playerContent.element);
    this.addCustomAnnotation(annotation.id, branding);
  }

  private addPromotion(annotation: Annotation): void {
    const promotion = new PromotionAnnotation(this.createContext(), annotation);
    this.root.insertIntoPlayerLayer(promotion.element, Layer.Overlay);
    this.addCustomAnnotation(annotation.id, promotion);
  }

  private addCustomAnnotation(id: string, added: CustomAnnotation): void {
    this.customAnnotations.get(id)?.dispose();
    this.customAnnotations.set(id, added);
    added.follow();
  }

  // Cards

  hasCards(): boolean {
    return this.drawer?.isAvailable() ?? false;
  }

  isDrawerOpen(): boolean {
    return this.drawer?.isOpen ?? false;
  }

  setDrawerOpen(open: boolean, takesFocus = false, trigger = OPENED_BY_ITSELF): void {
    if (open) this.drawer?.openDrawer(trigger, takesFocus);
    else this.drawer?.closeDrawer();
  }

  raiseCardStateChange(): void {
    const isOpen = this.hasCards() && this.isDrawerOpen();
    this.api.application.events.raiseInternalEvent('cardstatechange', isOpen ? 1 : 0);
  }

  raiseTeaserEvent(teaser?: CardTeaser): void {
    const { events } = this.api.application;
    if (teaser) events.raiseInternalEvent('cardsteasershow', teaser);
    else events.raiseInternalEvent('cardsteaserhide');
  }

  // Options of editor pages, where creators edit their annotations

  getOptionNames(): string[] {
    return this.isEditorStyle() ? ['loadCustomAnnotationsXml', 'removeCustomAnnotationById'] : [];
  }

  applyOption(name: string, value?: unknown): unknown {
    if (!this.isEditorStyle()) return undefined;
    if (name === 'loadCustomAnnotationsXml') this.processAnnotationDocument(parseXmlDocument(String(value)));
    else if (name === 'removeCustomAnnotationById') this.drawer?.removeCard(String(value));
    else return undefined;
    return true;
  }

  private isEditorStyle(): boolean {
    return editorStyles.includes(this.config.playerStyle);
  }
}
