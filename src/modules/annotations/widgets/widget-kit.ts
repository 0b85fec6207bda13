import { adoptPageGlobal, setPageGlobal } from '../../../base/page/page-globals';
import { Dialog } from './dialog';
import { startWidgetEvents } from './event-registry';
import { SubscriptionButtonWidget } from './subscription-button';
import type { WidgetBehavior } from './widget-behavior';

/** Gives the page's markup its behaviours. Those that the page's own scripts want beside this one, they register. */
export function startWidgetKit(): void {
  startWidgetEvents();
  setPageGlobal('zv.ui.Dialog', Dialog);
  const registry = adoptPageGlobal<Record<string, WidgetBehavior>>('zv.uix.widgets_', () => ({}));
  const widget = SubscriptionButtonWidget.getInstance();
  const rootClass = widget.getClassName();
  // Another script of the page may have brought its own.
  if (registry[rootClass]) return;
  widget.register();
  widget.subscribeTopic(`zv-uix-init-${rootClass}`, widget.init);
  widget.subscribeTopic(`zv-uix-dispose-${rootClass}`, widget.dispose);
  registry[rootClass] = widget;
}
