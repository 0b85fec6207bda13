import { Disposable } from '../../../base/events/disposable';
import { addUrlParams } from '../../../base/net/query-strings';
import { sanitizeUrl } from '../../../base/net/safe-urls';

/** Details of a click. Each is a bit in the mask by which the ad network selects the details it wants. */
enum ClickSignal {
  MouseEnters = 1,
  LinkKind = 2,
  Position = 8,
  PressTime = 16,
}

export interface ClickLink {
  readonly element: HTMLElement;
  readonly kind: number;
}

/** Adds details of a click to the ad's links, so that the ad network can recognise clicks by programs. */
export class AdClickSignalRecorder extends Disposable {
  private readonly signals: Record<string, number> = {};
  private enterCount = 0;
  private pressTime: number | undefined;

  constructor(
    private readonly mask: number,
    private readonly element: HTMLElement,
    links: readonly ClickLink[],
  ) {
    super();
    this.watch(element, 'mouseenter', () => this.enterCount++);
    for (const link of links) {
      this.watch(link.element, 'mousedown', () => {
        this.pressTime = performance.now();
      });
      this.watch(link.element, 'mouseup', (event) => this.record(link, event));
    }
  }

  /** Adds a listener for the capture phase, so that it runs before all other listeners. */
  private watch(
    target: HTMLElement,
    type: 'mousedown' | 'mouseenter' | 'mouseup',
    handler: (event: MouseEvent) => void,
  ) {
    target.addEventListener(type, handler, true);
    this.addDisposeCallback(() => target.removeEventListener(type, handler, true));
  }

  private record({ element, kind }: ClickLink, { clientX, clientY }: MouseEvent): void {
    const { mask, pressTime, signals } = this;
    if (mask & ClickSignal.MouseEnters) signals.nm = Math.max(this.enterCount, 1);
    if (mask & ClickSignal.LinkKind) signals.nb = kind;
    if (mask & ClickSignal.Position) {
      const { left, top } = this.element.getBoundingClientRect();
      signals.nx = Math.round(clientX - left);
      signals.ny = Math.round(clientY - top);
    }
    if (mask & ClickSignal.PressTime && pressTime !== undefined)
      signals.clkt = Math.round(performance.now() - pressTime);
    if (element instanceof HTMLAnchorElement && element.href)
      element.href = sanitizeUrl(addUrlParams(element.href, toTexts(signals)));
  }
}

/** Converts the numbers into texts, because the address would otherwise contain "name" instead of "name=0". */
function toTexts(signals: Readonly<Record<string, number>>): Record<string, string> {
  return Object.assign({}, ...Object.keys(signals).map((name) => ({ [name]: String(signals[name]) })));
}
