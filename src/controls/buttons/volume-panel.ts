import type { DomListenerRecord } from '../../base/dom/dom-listener-group';
import { setElementClass } from '../../base/dom/element-classes';
import { getMessage } from '../../base/page/message-table';
import type { VolumeState } from '../../player/app/application-context';
import { DragTracker } from '../../ui/drag-tracker';
import type { ControlsHost } from '../controls-host';
import { KeyCode } from '../keyboard/key-codes';
import { PlayerElement } from '../player-element';
import { minimumWidths } from './minimum-widths';

/**
 * In pixels: the slider's width, and how far its handle can move. Both are multiplied by `BIG_SCALE` for large
 * controls.
 */
const SLIDER_WIDTH = 52;
const HANDLE_PATH = 40;
const BIG_SCALE = 1.5;

const KEY_STEP = 5;
const WHEEL_STEP = 10;

/**
 * The reasons to show the slider: it is open while at least one of these is true. In touch mode, the style sheet shows
 * it whenever there is room.
 */
interface Reasons {
  hovered: boolean;
  dragging: boolean;
  focused: boolean;
}

/** The slider beside the mute button. */
export class VolumePanel extends PlayerElement {
  /** From 0 to 100, also while muted. */
  private volume = 100;
  private volumeBeforeDrag = 100;
  private scale = 1;
  /** The slider's left edge, in pixels from the left edge of the page. Measured when a drag starts. */
  private sliderLeft = 0;
  private readonly reasons: Reasons = { hovered: false, dragging: false, focused: false };
  /** The listener for the mouse wheel, which changes the volume. Set while the slider is open. */
  private wheelRecord: DomListenerRecord | null = null;
  private readonly slider = this.namedElements['zvp-volume-slider'];
  private readonly handle = this.namedElements['zvp-volume-slider-handle'];

  /** `bar` is the whole control bar. It gets the class that opens the slider, so that other controls can make room. */
  constructor(
    private readonly host: ControlsHost,
    private readonly bar: Element,
  ) {
    super(host.api, {
      tag: 'div',
      class: 'zvp-volume-panel',
      attributes: {
        role: 'slider',
        'aria-label': getMessage('ZVP_SCREENREADER_VOLUME_SETTING'),
        'aria-valuemin': '0',
        'aria-valuemax': '100',
        'aria-valuenow': '{{valuenow}}',
        'aria-valuetext': '{{valuetext}}',
        tabindex: '0',
      },
      children: [
        { tag: 'div', class: 'zvp-volume-slider', children: [{ tag: 'div', class: 'zvp-volume-slider-handle' }] },
      ],
    });
    const { playerEvents } = this;
    playerEvents.listen('onVolumeChange', (state) => this.showVolume(state));
    playerEvents.listen('appresize', ({ width }) => this.setComponentVisible(width >= minimumWidths.volumeSlider));
    playerEvents.listen('fullscreentoggled', () => this.updateScale());
    this.listen('keydown', this.onKeyDown);
    this.listen('focus', () => this.setReasons({ focused: true }));
    this.listen('blur', () => this.setReasons({ focused: false }));

    const tracker = this.registerDisposable(new DragTracker(this.slider, true));
    tracker.subscribe('dragstart', this.startDrag, this);
    tracker.subscribe('dragmove', this.moveDrag, this);
    tracker.subscribe('dragend', this.endDrag, this);
    this.setComponentVisible(host.api.getPlayerSize().width >= minimumWidths.volumeSlider);
    this.updateScale();
  }

  setVolumeHover(hovered: boolean): void {
    setElementClass(this.element, 'zvp-volume-control-hover', hovered);
    this.setReasons({ hovered });
  }

  private setReasons(change: Partial<Reasons>): void {
    Object.assign(this.reasons, change);
    const isActive = Object.values(this.reasons).some(Boolean);
    if (isActive === Boolean(this.wheelRecord)) return;
    if (this.wheelRecord) this.unlisten(this.wheelRecord);
    this.wheelRecord = isActive ? this.listen('wheel', this.onWheel) : null;
    setElementClass(this.bar, 'zvp-volume-slider-active', isActive);
  }

  private updateScale(): void {
    const { api } = this;
    this.scale = this.host.isBigMode() ? BIG_SCALE : 1;
    this.showVolume({ volume: api.getVolume(), muted: api.isMuted() });
  }

  private showVolume({ volume, muted }: VolumeState): void {
    this.volume = volume;
    const valuenow = Math.floor(volume);
    const words = [`${valuenow}%`, getMessage('ZVP_SCREENREADER_VOLUME_SETTING')];
    if (muted) words.push(getMessage('ZVP_SCREENREADER_VOLUME_MUTED'));
    this.update({ valuenow, valuetext: words.join(' ') });
    this.handle.style.left = `${(HANDLE_PATH * this.scale * (muted ? 0 : volume)) / 100}px`;
  }

  private startDrag(): void {
    this.sliderLeft = this.slider.getBoundingClientRect().left + window.pageXOffset;
    this.volumeBeforeDrag = this.volume;
    this.setReasons({ dragging: true });
    if (this.api.isMuted()) this.api.unMute();
  }

  private moveDrag(x: number): void {
    this.api.setVolume((100 * (x - this.sliderLeft)) / (SLIDER_WIDTH * this.scale));
  }

  /**
   * A drag down to 0 mutes the sound, but restores the volume from before the drag: the next click on the mute button
   * returns to it.
   */
  private endDrag(): void {
    this.setReasons({ dragging: false });
    // The player gets the focus, so that the arrow keys seek again.
    if (document.activeElement === this.element) this.api.getRootNode().focus();
    if (this.volume > 0) return;
    this.api.mute();
    this.api.setVolume(this.volumeBeforeDrag);
  }

  private onKeyDown(event: KeyboardEvent): void {
    if (event.defaultPrevented) return;
    const volumes: Record<number, number | undefined> = {
      [KeyCode.Left]: this.volume - KEY_STEP,
      [KeyCode.Right]: this.volume + KEY_STEP,
      [KeyCode.Home]: 0,
      [KeyCode.End]: 100,
    };
    const volume = volumes[event.keyCode];
    if (volume === undefined) return;
    event.preventDefault();
    const { api } = this;
    if (volume <= 0) {
      api.mute();
      return;
    }
    if (api.isMuted()) api.unMute();
    api.setVolume(volume);
  }

  private onWheel(event: WheelEvent): void {
    event.preventDefault();
    const distance = event.deltaX || -event.deltaY;
    const isInPixels = event.deltaMode === 0;
    const step = isInPixels
      ? Math.max(-WHEEL_STEP, Math.min(WHEEL_STEP, distance / 10))
      : WHEEL_STEP * Math.sign(distance);
    this.api.setVolume(this.volume + step);
  }

  protected override releaseResources(): void {
    super.releaseResources();
    setElementClass(this.bar, 'zvp-volume-slider-active', false);
  }
}
