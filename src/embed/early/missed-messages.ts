import { getConfigValueOrUndefined } from '../../base/page/config-registry';

/**
 * The frame sends its first message after this many milliseconds at the latest. Host pages reload a frame that is
 * silent for `FRAME_ANSWER_PATIENCE`, which must be longer.
 */
const MAX_SILENCE = 1500;

/** Keeps the host page's messages until the player's relay listens, and then delivers them again. */
export class MissedMessages {
  private readonly events: MessageEvent[] = [];
  private silence: number | undefined = window.setTimeout(() => this.sayFirstWord(), MAX_SILENCE);

  constructor() {
    window.addEventListener('message', this.keep);
  }

  private readonly keep = (event: MessageEvent) => this.events.push(event);

  repeat(): void {
    window.removeEventListener('message', this.keep);
    for (const event of this.events) window.dispatchEvent(event);
  }

  /**
   * Sends the frame's first message to the host page, but only once. The phone app's page loads its other scripts after
   * this message, so that they don't delay the first picture.
   */
  sayFirstWord(): void {
    if (!this.silence) return;
    clearTimeout(this.silence);
    this.silence = undefined;
    if (getConfigValueOrUndefined('ENABLE_JS_API')) window.parent.postMessage('{}', '*');
  }
}
