import {
  addElementClasses,
  hasElementClass,
  removeElementClasses,
  setElementClass,
} from '../../base/dom/element-classes';
import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import type { Size } from '../../base/values/geometry';
import { type PlayerState, StateFlag } from '../../player/state/player-state';
import type { ControlsMode } from '../../videodata/config-questions';

/** Durations of the style sheet's fades, in milliseconds. */
const HIDING_MS = 250;
const SHOWING_MS = 100;

/** Time for the browser to draw the controls once while they are hidden. */
const FIRST_DRAW_MS = 50;

/** In a player of at most this height, in pixels, there is hardly any room between the bars. */
const TINY_HEIGHT = 200;

export const isSmallSize = ({ width, height }: Size) => width < 480 || height < 290;
export const isLargeWidth = (width: number) => width >= 650;

/**
 * Sets the classes on the player's root. With them, the style sheets lay out and hide whatever lies over the picture.
 */
export class RootClasses extends Disposable {
  private stateClasses: readonly string[] = [];
  private readonly fadeTimer = this.registerDisposable(
    new OneShotTimer(() => this.setClass('zvp-autohide-active', false)),
  );

  private readonly firstFadeTimer = this.registerDisposable(new OneShotTimer(() => this.showAutohide(false)));

  constructor(
    private readonly root: Element,
    private readonly controlsMode: ControlsMode,
  ) {
    super();
  }

  /**
   * Called when the controls replace the simple `FirstBar`. Returns whether `FirstBar` was visible or hidden at the
   * end. If it never existed, returns null and lets the controls fade in.
   */
  replaceFirstBar(): 'seen' | 'hidden' | null {
    const firstBar = this.findFirstBar();
    if (!firstBar) {
      // Hides the controls for a moment, because they only fade in if they were hidden before.
      this.setClass('zvp-autohide', true);
      this.firstFadeTimer.start(FIRST_DRAW_MS);
    }
    return firstBar;
  }

  private findFirstBar(): 'seen' | 'hidden' | null {
    if (hasElementClass(this.root, 'zvp-hide-controls')) return null;
    return hasElementClass(this.root, 'zvp-autohide') ? 'hidden' : 'seen';
  }

  setClass(name: `zvp-${string}`, present: boolean): void {
    setElementClass(this.root, name, present);
  }

  showState(state: PlayerState, isRemote: boolean): void {
    const isEnded = state.hasStateFlag(StateFlag.Ended);
    const isNotStarted = state.isNotStarted();
    const usesBrowserControls = this.controlsMode === '3';
    const isHidden = usesBrowserControls ? !isEnded : this.controlsMode !== '1';
    this.setClass('zvp-hide-controls', isHidden || (isNotStarted && !isRemote));
    this.setClass('zvp-native-controls', usesBrowserControls && !isNotStarted && !isEnded);

    const classes = listStateClasses(state);
    if (classes.join() === this.stateClasses.join()) return;
    removeElementClasses(this.root, this.stateClasses);
    addElementClasses(this.root, classes);
    this.stateClasses = classes;
  }

  showSize(size: Size, isFullscreen: boolean): void {
    this.setClass('zvp-fullscreen', isFullscreen);
    this.setClass('zvp-big-mode', isFullscreen);
    this.setClass('zvp-large-width-mode', isLargeWidth(size.width));
    this.setClass('zvp-small-mode', !isFullscreen && isSmallSize(size));
    this.setClass('zvp-tiny-mode', !isFullscreen && size.height <= TINY_HEIGHT);
  }

  /** Hides or shows the controls. `zvp-autohide-active` is set while they fade. */
  showAutohide(areHidden: boolean): void {
    this.firstFadeTimer.stop();
    this.setClass('zvp-autohide', areHidden);
    this.setClass('zvp-autohide-active', true);
    this.fadeTimer.start(areHidden ? HIDING_MS : SHOWING_MS);
  }
}

function listStateClasses(state: PlayerState): string[] {
  if (state.hasStateFlag(StateFlag.Ended)) return ['ended-mode'];
  const isSeeking = state.hasStateFlag(StateFlag.SeekPending);
  const classes: string[] = [];
  if (state.hasStateFlag(StateFlag.Playing)) classes.push('playing-mode');
  else if (state.hasStateFlag(StateFlag.Paused)) classes.push('paused-mode');
  if (state.hasStateFlag(StateFlag.Buffering) && !isSeeking) classes.push('buffering-mode');
  if (isSeeking) classes.push('seeking-mode');
  if (state.hasStateFlag(StateFlag.Unstarted)) classes.push('unstarted-mode');
  return classes;
}
