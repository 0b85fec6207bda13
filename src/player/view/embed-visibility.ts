/*
 * Keeps the latest visible share of an element, from 0 to 1. It is null before the first report,
 * after disposal and in browsers without `IntersectionObserver`.
 */
import { Disposable } from '../../base/events/disposable';
import type { ApplicationContext } from '../app/application-context';

/** Measures how much of a player is inside the viewport. */
export class EmbedVisibilityObserver extends Disposable {
  lastRatio: number | null = null;

  constructor(rootElement: Element) {
    super();
    if (!('IntersectionObserver' in window)) return;
    // The thresholds 0, 0.01 and so on up to 1 make the browser report about every percent of
    // change. The default would report only when the element enters or leaves.
    const threshold = Array.from({ length: 101 }, (_, i) => i / 100);
    const observer = new IntersectionObserver((entries) => this.onReport(entries), { threshold });
    observer.observe(rootElement);
    this.addDisposeCallback(() => observer.disconnect());
  }

  private onReport(entries: readonly IntersectionObserverEntry[]): void {
    // Entries are in order of time, so the last is the newest.
    this.lastRatio = entries[entries.length - 1].intersectionRatio;
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.lastRatio = null;
  }
}

export function createVisibilityObserver(application: ApplicationContext): EmbedVisibilityObserver | null {
  const { config, rootView } = application;
  const isWanted = config.isEmbed && config.experiments.isEnabled('html5_enable_embedded_player_visibility_signals');
  return isWanted ? application.registerDisposable(new EmbedVisibilityObserver(rootView.element)) : null;
}
