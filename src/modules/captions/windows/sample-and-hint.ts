import { Disposable } from '../../../base/events/disposable';
import { OneShotTimer } from '../../../base/timing/timers';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { getPlayerRootElement } from '../../../player/modules/player-facade';
import { makeSettingsIcon } from '../../../ui/icons';
import { UiComponent } from '../../../ui/ui-component';
import type { CaptionRenderer } from '../caption-renderer';
import {
  type CaptionCue,
  CaptionTextCue,
  CaptionWindowCue,
  type CaptionWindowParams,
  createWindowCue,
  ENDLESS,
  makeWindowId,
  TextAlign,
} from './caption-cues';

const HINT_MS = 2000;

const hintPlace: CaptionWindowParams = {
  anchorPoint: 0,
  anchorHorizontal: 5,
  anchorVertical: 5,
  textAlign: TextAlign.Left,
};
/** The hint's place if the captions themselves are at the top. */
const hintPlaceBelow: CaptionWindowParams = { ...hintPlace, anchorPoint: 3, anchorVertical: 50 };

/** Texts that aren't in any file: a sample that shows the captions' look, and a hint where to change it. */
export class SampleAndHint extends Disposable {
  private hintCues: readonly CaptionCue[] = [];
  private gear: Element | null = null;
  private readonly hintTimer = this.registerDisposable(new OneShotTimer(() => this.onHintTimeout(), HINT_MS));

  constructor(
    private readonly api: PlayerModuleApi,
    private readonly renderer: CaptionRenderer,
  ) {
    super();
  }

  setSampleCaptions(shown: boolean): void {
    const { renderer } = this;
    const { sampleCues } = renderer;
    if (shown === sampleCues.length > 0) return;
    if (shown) {
      renderer.sampleCues = makeCues(['Captions look like this']);
      renderer.addCues(renderer.sampleCues);
    } else {
      renderer.sampleCues = [];
      renderer.removeCaptionCues(sampleCues);
    }
  }

  /** Shows the hint for a moment, where it doesn't cover the track's first `captions`. */
  showSettingsHint(trackName: string, captions: readonly CaptionCue[]): void {
    this.hideSettingsHint();
    this.gear ??= new UiComponent(makeSettingsIcon()).element;
    const texts = [trackName, ...(this.hasSettingsButton() ? ['\nClick ', this.gear, ' for settings'] : [])];
    this.hintCues = makeCues(texts, captions.some(isAtTop) ? hintPlaceBelow : hintPlace);
    this.renderer.addCues(this.hintCues);
    this.hintTimer.start();
  }

  /** Whether the player shows a settings button. Small players and those without controls have none. */
  private hasSettingsButton(): boolean {
    const button = getPlayerRootElement(this.api).element.querySelector('.zvp-settings-button');
    return !!button?.getClientRects().length;
  }

  hideSettingsHint(): void {
    this.hintTimer.fireTimerIfPending();
  }

  private onHintTimeout(): void {
    this.renderer.removeCaptionCues(this.hintCues);
    this.hintCues = [];
  }
}

function isAtTop(cue: CaptionCue): boolean {
  return cue instanceof CaptionWindowCue && cue.params.anchorPoint !== undefined && cue.params.anchorPoint < 3;
}

/** Returns the texts, and a window for them that is there for the whole video. */
function makeCues(texts: readonly (string | Element)[], place: CaptionWindowParams = {}): CaptionCue[] {
  const window = createWindowCue({ printDirection: 0, lang: 'en', ...place });
  return [window, ...texts.map((text, i) => new CaptionTextCue(0, ENDLESS, 0, window.id, text, i > 0))];
}

/** Returns a label with the number of a live segment, for developers. */
export function makeSegmentLabel(cues: readonly CaptionCue[], sequenceNumber: number): CaptionCue[] {
  if (!cues.length) return [];
  const start = Math.min(...cues.map((cue) => cue.start));
  const duration = Math.max(...cues.map((cue) => cue.end)) - start;
  const place = { anchorPoint: 2, anchorHorizontal: 100, anchorVertical: 0 };
  const window = new CaptionWindowCue(start, duration, 0, makeWindowId(), place);
  return [window, new CaptionTextCue(start, duration, 0, window.id, `sq=${sequenceNumber}`)];
}
