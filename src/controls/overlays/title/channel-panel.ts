import { hasElementClass, setElementClass } from '../../../base/dom/element-classes';
import { Disposable } from '../../../base/events/disposable';
import { OneShotTimer } from '../../../base/timing/timers';
import { getPlayerRootElement } from '../../../player/modules/player-facade';
import { passFocusOn } from '../../../ui/focus-passing';
import type { PlayerElement } from '../../player-element';

const COLLAPSE_MS = 500;
const MINIMUM_WIDTH = 524;

/**
 * Expands the channel's picture into a panel with more details: when the pointer enters, after a tap, or when the
 * keyboard's focus gets there.
 */
export class ChannelPanel extends Disposable {
  private readonly area = this.titleBar.namedElements['zvp-title-channel'];
  private readonly root = getPlayerRootElement(this.titleBar.api).element;
  private readonly collapseTimer = this.registerDisposable(new OneShotTimer(() => this.collapse(), COLLAPSE_MS));
  private wasTouchedClosed = false;

  /** `onChange` is called when the panel opens, and when the pointer or the focus leaves it. */
  constructor(
    private readonly titleBar: PlayerElement,
    private readonly onChange: (isOpen: boolean) => void,
  ) {
    super();
    for (const event of ['mouseenter', 'focusin']) titleBar.listenOn(this.area, event, () => this.expand());
    for (const event of ['mouseleave', 'focusout']) titleBar.listenOn(this.area, event, () => this.leave());
    titleBar.listenOn(this.area, 'touchstart', () => {
      this.wasTouchedClosed = !this.isExpanded();
    });
    titleBar.listenOn(this.area, 'click', (event: MouseEvent) => {
      // If this tap has opened the panel, it doesn't follow a link. Only the next tap does.
      if (this.wasTouchedClosed && this.isExpanded()) event.preventDefault();
      this.wasTouchedClosed = false;
    });
  }

  private isExpanded(): boolean {
    return hasElementClass(this.root, 'zvp-title-show-expanded');
  }

  private expand(): void {
    if (this.titleBar.api.getPlayerSize().width < MINIMUM_WIDTH) return;
    this.collapseTimer.stop();
    this.showExpanded(true);
    this.onChange(true);
  }

  private leave(): void {
    this.collapseTimer.start();
    this.onChange(false);
  }

  private collapse(): void {
    if (!this.isExpanded()) return;
    passFocusOn(this.area);
    this.showExpanded(false);
  }

  /** Sets classes on the player's root, because other elements make room for the panel. */
  private showExpanded(expanded: boolean): void {
    setElementClass(this.root, 'zvp-title-show-expanded', expanded);
    setElementClass(this.root, 'zvp-title-show-collapsed', !expanded);
  }
}
