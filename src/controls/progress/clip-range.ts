import { setElementClass } from '../../base/dom/element-classes';
import { Disposable } from '../../base/events/disposable';
import { getMessage } from '../../base/page/message-table';
import { DragTracker } from '../../ui/drag-tracker';
import { makeClipClearIcon, makeClipEndIcon, makeClipStartIcon } from '../../ui/icons';
import type { UiElement, UiTemplate } from '../../ui/ui-component';
import type { ProgressBarGeometry } from './progress-bar-geometry';
import type { Tooltip } from './tooltip';

const START = 'zvp-clip-start';
const END = 'zvp-clip-end';

export function makeClipHandles(): UiTemplate[] {
  const title = getMessage('ZVP_WATCH_ALL');
  return [
    { tag: 'div', class: START, attributes: { title }, text: '{{clipstarticon}}' },
    { tag: 'div', class: END, attributes: { title }, text: '{{clipendicon}}' },
  ];
}

/**
 * Marks the clip on the progress bar: the part of the video to which the page has limited playback. A click on one of
 * its ends, or playback outside the clip, removes the limits.
 */
export class ClipRange extends Disposable {
  private start = 0;
  private end = Number.POSITIVE_INFINITY;

  /** `onChange` is called when the clip has changed. */
  constructor(
    private readonly bar: UiElement,
    private readonly geometry: ProgressBarGeometry,
    tooltip: Tooltip,
    private readonly onChange: () => void,
  ) {
    super();
    for (const name of [END, START]) {
      const handle = bar.namedElements[name];
      this.addDisposeCallback(tooltip.attachTooltip(handle));
      bar.listenOn(handle, 'click', () => this.clear());
      const tracker = this.registerDisposable(new DragTracker(handle));
      tracker.subscribe('hoverstart', () => this.setHovered(true));
      tracker.subscribe('hoverend', () => this.setHovered(false));
    }
    this.setHovered(false);
  }

  /** Returns where the clip begins and ends on the bar, as fractions. */
  getFractions(): [start: number, end: number] {
    const { range } = this.geometry;
    return [range.getFractionInRange(this.start, 0), range.getFractionInRange(this.end, 1)];
  }

  setClip(start: number, end: number): void {
    this.start = start;
    this.end = end;
    this.layout();
    this.onChange();
  }

  clear(): void {
    if (this.start || this.end < Number.POSITIVE_INFINITY) this.setClip(0, Number.POSITIVE_INFINITY);
  }

  /** Removes the clip's limits if playback has left it: the viewer wants to see the whole video. */
  clearOutside(time: number): void {
    if (time < this.start || time > this.end) this.clear();
  }

  layout(): void {
    const { element, namedElements } = this.bar;
    const { range } = this.geometry;
    const hasStart = this.start > range.start;
    const hasEnd = range.end > 0 && this.end < range.end;
    setElementClass(element, 'zvp-clip-start-enabled', hasStart);
    setElementClass(element, 'zvp-clip-end-enabled', hasEnd);
    const [start, end] = this.getFractions();
    namedElements[START].style.left = toPercent(start);
    namedElements[END].style.left = toPercent(end);
    namedElements['zvp-clip-start-exclude'].style.width = toPercent(start);
    const { style } = namedElements['zvp-clip-end-exclude'];
    style.left = toPercent(end);
    style.width = toPercent(1 - end);
  }

  private setHovered(hovered: boolean): void {
    setElementClass(this.bar.element, 'zvp-clip-hover', hovered);
    this.bar.update({
      clipstarticon: this.bar.buildTemplateElement(hovered ? makeClipClearIcon() : makeClipStartIcon()),
      clipendicon: this.bar.buildTemplateElement(hovered ? makeClipClearIcon() : makeClipEndIcon()),
    });
  }
}

function toPercent(fraction: number): string {
  return `${Math.round(1000 * fraction) / 10}%`;
}
