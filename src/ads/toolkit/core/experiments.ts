import { makeSingleton } from '../../../base/events/disposable';
import { getPageGlobal } from '../../../base/page/page-globals';
import { adsSdkSettings } from './settings';

type Candidate = readonly [id: number, probability: number];

const toolkitLayer = 'QmzExternalLayer';
const viewabilityLayer = 'SeenwellExternalLayer';
/**
 * Start of a layer's name. Of each layer, one experiment is active. So each forced experiment gets a layer of its own.
 */
const FORCED_LAYER = 'FORCED_PUB_EXP_LAYER_';

/** At most one of these experiments is active in a page. The service's player has its own experiment flags instead. */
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

/** Randomly selects the toolkit's experiments for this page. Ad servers get the ids of those that are active. */
export class AdsExperimentRegistry {
  /** In test runners, no experiments are selected, so that the page is the same in each run. */
  private isDisabled = getPageGlobal('zvTestRunner') !== undefined;
  /** The id of the selected experiment, by the name of its layer. */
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

  /** Activates the experiments in a comma-separated list of ids, even in a test runner. */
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

  /** Returns the ids of all active experiments, separated by commas, for requests to ad servers. */
  getActiveAdsExperimentIds(): string {
    return this.getDrawnIds().map(String).sort().join();
  }

  private getDrawnIds(): number[] {
    return this.isDisabled ? [] : [...this.drawn.values()];
  }

  /** Returns the id of the active viewability experiment, in a list that is empty if there is none. */
  getViewabilityExperimentIds(): number[] {
    const id = this.drawn.get(viewabilityLayer);
    return id === undefined || this.isDisabled ? [] : [id];
  }
}

export const getAdsExperimentRegistry = /* @__PURE__ */ makeSingleton(AdsExperimentRegistry);

export const isAdsExperimentActive = (id: number) => getAdsExperimentRegistry().isAdsExperimentActive(id);
