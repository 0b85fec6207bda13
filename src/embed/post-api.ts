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

/** Carries the parent page's commands to their receiver, and what that one has to say back. */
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

/** Listens to the page around the frame, where that one steers the player with messages of its own. */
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

/** Whether the sender is a frame of the page, or of one that led to the page by opening its window. */
function belongsToPage(sender: Window, page: Window): boolean {
  // Windows can open each other in turn.
  const seen = new Set<Window>();
  for (let opener: Window | null = page; opener && !seen.has(opener); opener = opener.opener) {
    if (isInside(sender, opener)) return true;
    seen.add(opener);
  }
  return false;
}

function isInside(sender: Window, page: Window): boolean {
  // A frame that was removed meanwhile has no parent.
  let frame: Window | null = sender;
  while (frame && frame !== page) frame = frame.parent === frame ? null : frame.parent;
  return frame === page;
}
