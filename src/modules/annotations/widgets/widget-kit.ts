import { adoptPageGlobal, setPageGlobal } from '../../../base/page/page-globals';
import { ButtonWidget } from './button';
import { ClickcardWidget } from './clickcard';
import { Dialog } from './dialog';
import { startWidgetEvents } from './event-registry';
import { HovercardWidget } from './hovercard';
import { KbdNavWidget } from './kbd-nav';
import { MenuWidget } from './menu';
import { OverlayWidget } from './overlay';
import { SubscriptionButtonWidget } from './subscription-button';
import { TooltipWidget } from './tooltip';
import type { WidgetBehavior } from './widget-behavior';

/** Pages activate the widgets that they need, as in `zv.uix.ButtonWidget.getInstance().register()`. */
const offered = {
  ButtonWidget,
  ClickcardWidget,
  HovercardWidget,
  KbdNavWidget,
  MenuWidget,
  OverlayWidget,
  TooltipWidget,
};

/**
 * Starts to handle the page's events, and activates its subscribe buttons. Pages activate all other behaviours
 * themselves.
 */
export function startWidgetKit(): void {
  startWidgetEvents();
  setPageGlobal('zv.ui.Dialog', Dialog);
  for (const [name, type] of Object.entries(offered)) setPageGlobal(`zv.uix.${name}`, type);
  const registry = adoptPageGlobal<Record<string, WidgetBehavior>>('zv.uix.widgets_', () => ({}));
  const widget = SubscriptionButtonWidget.getInstance();
  const rootClass = widget.getClassName();
  // Does nothing more if another script of the page has already activated the subscribe buttons.
  if (registry[rootClass]) return;
  widget.register();
  widget.subscribeTopic(`zv-uix-init-${rootClass}`, widget.init);
  widget.subscribeTopic(`zv-uix-dispose-${rootClass}`, widget.dispose);
  registry[rootClass] = widget;
}
