import { type CaptionCue, type CaptionWindowParams, createWindowCue } from '../windows/caption-cues';
import { type CaptionContent, CaptionParser } from './caption-parser';
import { readTextElement } from './text-element';

/** Reads timed texts that all show in a single window. */
export class Format1Parser extends CaptionParser {
  private windowId = '';

  constructor(private readonly windowParams: CaptionWindowParams) {
    super();
  }

  /**
   * Forgets the window, because the player has dropped its cue after an interruption such as a seek. The next content
   * creates a new one.
   */
  override reset(): void {
    this.windowId = '';
  }

  override parse(root: CaptionContent): CaptionCue[] {
    if (!(root instanceof Element)) return [];
    const cues: CaptionCue[] = [];
    if (!this.windowId) {
      const window = createWindowCue(this.windowParams);
      this.windowId = window.id;
      cues.push(window);
    }
    for (const element of Array.from(root.children)) cues.push(...readTextElement(element, this.windowId));
    return cues;
  }
}
