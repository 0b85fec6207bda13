import { Disposable } from '../../../../base/events/disposable';
import { ListenerGroup } from '../../../../base/events/listener-group';
import { makeHexNonce } from '../../../../base/values/nonces';
import { parseFrameMessage } from '../../display/frame-channel';

export type CreativeMessage = Readonly<Record<string, unknown>> & { readonly type: string };

/**
 * Exchanges messages with an ad that is a program. The program runs in a frame of the toolkit or in the host page,
 * which then passes the messages on.
 */
export class CreativeChannel extends Disposable {
  readonly sessionId = makeHexNonce();
  private isReady = false;
  private waiting: [type: string, members?: object][] = [];

  constructor(
    /** Returns the program's window. Messages of all other windows are ignored. */
    private readonly getTarget: () => Window | null | undefined,
    private readonly isRelayed: boolean,
    private readonly onMessage: (message: CreativeMessage) => void,
  ) {
    super();
    this.registerDisposable(new ListenerGroup(this)).listen(window, 'message', this.receive);
  }

  post(type: string, members?: object): void {
    this.getTarget()?.postMessage(JSON.stringify({ ...members, session: this.sessionId, type }), '*');
  }

  /** Sends a message to the program. Messages from before the call of `begin` are kept until then. */
  queue(type: string, members?: object): void {
    if (this.isReady) this.post(type, members);
    else this.waiting.push([type, members]);
  }

  begin(members: object): void {
    this.post('initAd', members);
    this.isReady = true;
    for (const message of this.waiting.splice(0)) this.post(...message);
  }

  private receive({ data, source }: MessageEvent): void {
    if (!source || source !== this.getTarget()) return;
    const message = parseMessage(this.isRelayed ? parseFrameMessage(data)?.data : data);
    if (message?.session === this.sessionId) this.onMessage(message);
  }
}

function parseMessage(text: unknown): CreativeMessage | undefined {
  if (typeof text !== 'string') return undefined;
  try {
    const message = JSON.parse(text);
    return typeof message === 'object' && message ? message : undefined;
  } catch {
    return undefined;
  }
}
