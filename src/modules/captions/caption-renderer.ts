import { MAX_SHOWN_LENGTH } from '../../base/dom/html-text';
import { Disposable } from '../../base/events/disposable';
import { AnimationFrameTimer } from '../../base/timing/animation-frame-timer';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { compareCueRanges } from '../../player/cues/cue-range';
import {
  addPlayerCueRanges,
  getPlayerRootElement,
  removeCueRangeNamespace,
  removePlayerCueRanges,
} from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { Layer } from '../../player/view/layers';
import {
  CAPTION_NAMESPACE,
  type CaptionCue,
  CaptionTextCue,
  CaptionWindowCue,
  WindowType,
} from './windows/caption-cues';
import { CaptionWindow } from './windows/caption-window';
import type { DisplaySettings } from './windows/display-settings';
import { PaintOnCaptionWindow } from './windows/paint-on-window';
import { RollUpCaptionWindow } from './windows/roll-up-window';

/** At most this many windows show at once, because browsers take a minute to lay out a thousand. */
const MAX_WINDOWS = 200;

const windowClasses = {
  [WindowType.Plain]: CaptionWindow,
  [WindowType.PaintOn]: PaintOnCaptionWindow,
  [WindowType.RollUp]: RollUpCaptionWindow,
};

/** Shows the texts for the current time, in windows over the picture. */
export class CaptionRenderer extends Disposable {
  /** The sample shown while the viewer changes the captions' look. It is hidden while other captions show. */
  sampleCues: readonly CaptionCue[] = [];
  private readonly activeCues = new Set<CaptionCue>();
  /** Ended cues that must still be removed from the player. */
  private readonly endedCues: CaptionCue[] = [];
  /** Keys are the ids of the window cues. */
  private readonly windows = new Map<string, CaptionWindow>();
  private readonly renderTimer = this.registerDisposable(new AnimationFrameTimer(() => this.renderCaptions()));

  /** `dropsEndedCues`: removes each cue from the player when it ends, as in a live stream. */
  constructor(
    private readonly api: PlayerModuleApi,
    private readonly settings: DisplaySettings,
    private readonly dropsEndedCues: boolean,
  ) {
    super();
    const playerEvents = this.registerDisposable(new PlayerListeners(api));
    playerEvents.listen('resize', () => this.rebuildWindows());
    playerEvents.listen(`crn_${CAPTION_NAMESPACE}`, (cue) => this.onCueEnter(cue as CaptionCue));
    playerEvents.listen(`crx_${CAPTION_NAMESPACE}`, (cue) => this.onCueExit(cue as CaptionCue));
  }

  addCues(cues: readonly CaptionCue[]): void {
    // Ended cues are usually removed when captions are drawn. Also removes them here, because a hidden page draws none,
    // and the cues would pile up.
    if (this.endedCues.length) this.removeCaptionCues(this.endedCues.splice(0));
    addPlayerCueRanges(this.api, cues.slice());
  }

  removeCaptionCues(cues: readonly CaptionCue[]): void {
    removePlayerCueRanges(this.api, cues.slice());
    for (const cue of cues) this.activeCues.delete(cue);
    this.renderTimer.startIfIdle();
  }

  /** Removes all cues except the sample. */
  removeAllCues(): void {
    removeCueRangeNamespace(this.api, CAPTION_NAMESPACE);
    this.activeCues.clear();
    this.renderTimer.startIfIdle();
    this.addCues(this.sampleCues);
  }

  private onCueEnter(cue: CaptionCue): void {
    // Ignores a cue that has already ended: after a busy moment, the player may report its start too late.
    if (cue.end < 1000 * this.api.getCurrentTime()) return;
    this.activeCues.add(cue);
    this.renderTimer.startIfIdle();
  }

  private onCueExit(cue: CaptionCue): void {
    if (this.dropsEndedCues) this.endedCues.push(cue);
    this.activeCues.delete(cue);
    this.renderTimer.startIfIdle();
  }

  /** Replaces all windows by new ones, which measure their sizes again. */
  rebuildWindows(): void {
    this.disposeWindows(() => true);
    this.renderCaptions();
  }

  /** Shows each window that has text. Text whose window isn't active stays hidden. */
  private renderCaptions(): void {
    if (this.endedCues.length) this.removeCaptionCues(this.endedCues.splice(0));
    this.renderTimer.stop();
    const windowCues = new Map<string, CaptionWindowCue>();
    const segments = new Map<string, CaptionTextCue[]>();
    for (const cue of this.listShownCues().sort(compareCueRanges)) {
      if (cue instanceof CaptionWindowCue) windowCues.set(cue.id, cue);
      else if (!segments.get(cue.windowId)?.push(cue) && segments.size < MAX_WINDOWS) segments.set(cue.windowId, [cue]);
    }
    this.disposeWindows(({ cue }) => !segments.has(cue.id) || windowCues.get(cue.id) !== cue);
    let room = MAX_SHOWN_LENGTH;
    segments.forEach((texts, id) => {
      if (!room) this.disposeWindows(({ cue }) => cue.id === id);
      const cue = windowCues.get(id);
      const window = room && cue ? this.getWindow(cue) : null;
      if (!window) return;
      window.limitText(room);
      window.layout(texts);
      room = window.getTextRoom();
    });
    this.keepWindowsApart();
  }

  /** Moves windows apart. Windows whose place is set by the file or the viewer stay, and the others give way. */
  private keepWindowsApart(): void {
    const windows = Array.from(this.windows.values());
    const placed = windows.filter((window) => window.hasOwnPlace());
    // Windows in a place of their own don't give way to others. This call only keeps them inside the player when the
    // bars push them.
    for (const window of placed) window.standClearOf([]);
    for (const window of windows) {
      if (placed.includes(window)) continue;
      window.standClearOf(placed);
      placed.push(window);
    }
  }

  private listShownCues(): CaptionCue[] {
    const active = Array.from(this.activeCues);
    const others = active.filter((cue) => !this.sampleCues.includes(cue));
    return others.some((cue) => cue instanceof CaptionTextCue) ? others : active;
  }

  private disposeWindows(isOver: (window: CaptionWindow) => boolean): void {
    this.windows.forEach((window, id) => {
      if (!isOver(window)) return;
      window.dispose();
      this.windows.delete(id);
    });
  }

  private getWindow(cue: CaptionWindowCue): CaptionWindow | null {
    const window = this.windows.get(cue.id) ?? this.createCaptionWindow(cue);
    if (window) this.windows.set(cue.id, window);
    return window;
  }

  /** Creates the window of a cue. Returns null while the picture has no height. */
  private createCaptionWindow(cue: CaptionWindowCue): CaptionWindow | null {
    const root = getPlayerRootElement(this.api);
    const contentHeight = root.computeVideoContentRect().height;
    if (!contentHeight) return null;
    const windowClass = windowClasses[getWindowType(cue)] ?? CaptionWindow;
    const window = new windowClass(cue, this.settings.layers, { player: this.api.getPlayerSize(), contentHeight });
    root.insertIntoPlayerLayer(window.element, Layer.Overlay);
    return window;
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.disposeWindows(() => true);
  }
}

function getWindowType({ params, segments }: CaptionWindowCue): WindowType {
  if (params.windowType !== undefined) return params.windowType;
  if (params.scrollDirection) return WindowType.RollUp;
  return segments.length > 1 ? WindowType.PaintOn : WindowType.Plain;
}
