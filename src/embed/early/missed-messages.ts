import { getConfigValueOrUndefined } from '../../base/page/config-registry';

/** Host pages may talk to the frame as soon as that has loaded. This keeps what they say until the player's relay listens. */
export class MissedMessages {
  private readonly events: MessageEvent[] = [];

  constructor() {
    window.addEventListener('message', this.keep);
  }

  private readonly keep = (event: MessageEvent) => this.events.push(event);

  repeat(): void {
    window.removeEventListener('message', this.keep);
    for (const event of this.events) window.dispatchEvent(event);
  }
}

/** The phone app's page holds back its own scripts until then. */
export function sayFirstWord(): void {
  if (getConfigValueOrUndefined('ENABLE_JS_API')) window.parent.postMessage('{}', '*');
}
