import { makeSingleton } from '../../../base/events/disposable';
import { getPageGlobal } from '../../../base/page/page-globals';
import { adsSdkSettings } from './settings';

type Candidate = readonly [id: number, probability: number];

const toolkitLayer = 'QmzExternalLayer';
const viewabilityLayer = 'SeenwellExternalLayer';
/** Experiments that a page asks for have a layer each. */
const FORCED_LAYER = 'FORCED_PUB_EXP_LAYER_';

/** Of each layer, at most one candidate takes part. Not for the service's own player, which has flags of its own. */
const toolkitCandidates: readonly Candidate[] = [
  [31061774, 0.01],
  [31061775, 0.01],
  [41351088, 0.01],
  [41351089, 0.01],
  [420706008, 0.05],
  [420706009, 0.05],
  [41351073, 0.01],
  [41351074, 0.01],
  [41351075, 0.01],
  [634360101, 0],
  [634360102, 0],
  [21592080, 0.1],
  [21592081, 0.1],
  [413051059, 0.05],
  [413051060, 0.05],
  [324123000, 0.05],
  [324123001, 0.05],
  [420706068, 0.01],
  [420706069, 0.01],
  [324123020, 0.01],
  [324123021, 0.01],
];

const viewabilityCandidates: readonly Candidate[] = [
  [953563515, 0.01],
  [953563516, 0.01],
  [953563517, 0.01],
];

/** What the toolkit tries out in some pages, and tells ad servers of. */
export class AdsExperimentRegistry {
  /** Under test, every page is the same. */
  private isDisabled = getPageGlobal('zvTestRunner') !== undefined;
  /** The drawn experiment by layer. */
  private readonly drawn = new Map<string, number>();

  constructor() {
    if (!adsSdkSettings.servicePlayerMode) this.drawExperiment(toolkitLayer, toolkitCandidates);
    this.drawExperiment(viewabilityLayer, viewabilityCandidates);
  }

  private drawExperiment(layer: string, candidates: readonly Candidate[]): void {
    let draw = Math.random();
    for (const [id, probability] of candidates) {
      draw -= probability;
      if (draw >= 0) continue;
      this.drawn.set(layer, id);
      return;
    }
  }

  /** Of ids that are joined with ",". They count even under test. */
  forceExperiments(ids: string): void {
    if (!ids.trim()) return;
    this.isDisabled = false;
    for (const text of ids.split(',')) {
      const id = Number(text);
      if (id > 0) this.drawn.set(FORCED_LAYER + id, id);
    }
  }

  clearForcedExperiments(): void {
    for (const layer of [...this.drawn.keys()]) if (layer.startsWith(FORCED_LAYER)) this.drawn.delete(layer);
  }

  isAdsExperimentActive(id: number): boolean {
    return this.getDrawnIds().includes(id);
  }

  /** As ad servers are told of them. */
  getActiveAdsExperimentIds(): string {
    return this.getDrawnIds().map(String).sort().join();
  }

  private getDrawnIds(): number[] {
    return this.isDisabled ? [] : [...this.drawn.values()];
  }

  /** Those that concern how the view of ads is measured. */
  getViewabilityExperimentIds(): number[] {
    const id = this.drawn.get(viewabilityLayer);
    return id === undefined || this.isDisabled ? [] : [id];
  }
}

export const getAdsExperimentRegistry = /* @__PURE__ */ makeSingleton(AdsExperimentRegistry);

export const isAdsExperimentActive = (id: number) => getAdsExperimentRegistry().isAdsExperimentActive(id);
