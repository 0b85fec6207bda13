import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { ControlButton } from './control-button';

/**
 * A button that may appear at any time, for example when a screen is found. It appears only when the pointer isn't over
 * the bar: it moves its neighbours, and the viewer might press the wrong button.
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
