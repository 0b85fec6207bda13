import { getConfigValueOrUndefined } from '../../base/page/config-registry';

/** Milliseconds. Host pages load a frame again that says nothing: `FRAME_ANSWER_PATIENCE` must last longer. */
const MAX_SILENCE = 1500;

/** Host pages may talk to the frame as soon as that has loaded. This keeps what they say until the player's relay listens. */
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
   * The phone app's page holds back its own scripts until then: on a slow phone they would hold up the first picture. It comes
   * once, and soon enough where nobody says it.
   */
  sayFirstWord(): void {
    if (!this.silence) return;
    clearTimeout(this.silence);
    this.silence = undefined;
    if (getConfigValueOrUndefined('ENABLE_JS_API')) window.parent.postMessage('{}', '*');
  }
}
