import type { ApplicationContext, StatsPanel } from './application-context';

type StatsPanelClass = new (application: ApplicationContext) => StatsPanel;

let panelClass: StatsPanelClass | null = null;

/** The overlays stand above the player core, which can only open this one: the player script brings the two together. */
export function registerStatsPanel(registered: StatsPanelClass): void {
  panelClass = registered;
}

/** Null in a script without overlays. */
export function createStatsPanel(application: ApplicationContext): StatsPanel | null {
  return panelClass && new panelClass(application);
}
