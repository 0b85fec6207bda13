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

/** Pages register those that they want: `zv.uix.ButtonWidget.getInstance().register()`. */
const offered = {
  ButtonWidget,
  ClickcardWidget,
  HovercardWidget,
  KbdNavWidget,
  MenuWidget,
  OverlayWidget,
  TooltipWidget,
};

/** Hears the page's events and brings its subscribe buttons to life. All other behaviours wait to be registered. */
export function startWidgetKit(): void {
  startWidgetEvents();
  setPageGlobal('zv.ui.Dialog', Dialog);
  for (const [name, type] of Object.entries(offered)) setPageGlobal(`zv.uix.${name}`, type);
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
