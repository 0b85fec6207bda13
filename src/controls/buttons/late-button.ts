import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { ControlButton } from './control-button';

/**
 * Stands for something that may turn up at any time. It takes its place while the pointer isn't in the bar: else the
 * viewer, about to press one of its neighbours, would press another one.
 */
export class LateButton extends ControlButton {
  private readonly barListeners = this.registerDisposable(new DomListenerGroup());

  protected setWanted(isWanted: boolean): void {
    this.barListeners.removeAllDomListeners();
    const bar = this.element.closest('.zvp-chrome-bottom');
    if (isWanted && !this.visible && bar?.matches(':hover')) {
      this.barListeners.listen(bar, 'mouseleave', () => this.setComponentVisible(true));
    } else {
      this.setComponentVisible(isWanted);
    }
  }
}
