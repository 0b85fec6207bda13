import { DomListenerGroup } from '../base/dom/dom-listener-group';
import { Disposable } from '../base/events/disposable';
import { PubSub } from '../base/events/pub-sub';
import { parseMessage } from './widget-messages';
import { postAsJson } from './window-message-channel';

export type NamedValues = Record<string, unknown>;

interface ParentMessage {
  command: string;
  data: NamedValues;
}

/** Publishes the parent page's commands, and sends messages back. */
export class PostApiChannel extends PubSub<{
  command: [command: string, data: NamedValues | undefined, origin: string];
}> {
  constructor(
    private readonly parentWindow: Window,
    private readonly origin: string,
    private readonly messageId: string,
  ) {
    super();
  }

  send(command: string, data?: NamedValues): void {
    if (!this.isDisposed()) postAsJson(this.parentWindow, { id: this.messageId, command, data }, this.origin);
  }
}

/** Receives the messages of a parent page that controls the player by this API instead of a widget. */
export class PostApiPort extends Disposable {
  readonly channel: PostApiChannel;

  constructor(
    private readonly parentWindow: Window,
    messageId: string,
    private readonly origin: string,
  ) {
    super();
    this.channel = this.registerDisposable(new PostApiChannel(parentWindow, origin, messageId));
    this.registerDisposable(new DomListenerGroup(this)).listen(window, 'message', this.receive);
  }

  private receive({ data, origin, source }: MessageEvent): void {
    if (origin !== this.origin || !source || !belongsToPage(source as Window, this.parentWindow)) return;
    const message = parseMessage<ParentMessage>(data);
    if (message?.command) this.channel.publish('command', message.command, message.data, origin);
  }
}

/**
 * Whether the sender is the page or a frame in it. The window that has opened the page also counts, and so does the
 * window that has opened that one.
 */
function belongsToPage(sender: Window, page: Window): boolean {
  // Prevents an endless loop: two windows can be each other's opener.
  const seen = new Set<Window>();
  for (let opener: Window | null = page; opener && !seen.has(opener); opener = opener.opener) {
    if (isInside(sender, opener)) return true;
    seen.add(opener);
  }
  return false;
}

function isInside(sender: Window, page: Window): boolean {
  // If a frame was removed in the meantime, its `parent` is null.
  let frame: Window | null = sender;
  while (frame && frame !== page) frame = frame.parent === frame ? null : frame.parent;
  return frame === page;
}
