import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { setGuardedInterval } from '../../../base/timing/timers';

const CHECK_MS = 100;

/** Raises "ifload" when a frame has its document. If a script fills the frame, "load" fires too early or never. */
export class IframeLoadWatcher extends EventDispatcher {
  private ready: boolean;
  private readonly sources = this.registerDisposable(new ListenerGroup(this));
  private readonly timer: number | undefined;

  constructor(
    private readonly iframe: HTMLIFrameElement,
    private readonly requiresContent: boolean,
  ) {
    super();
    this.ready = this.isIframeDocumentReady();
    if (this.ready) return;
    this.sources.listen(iframe, 'load', this.check);
    this.timer = setGuardedInterval(() => this.check(), CHECK_MS);
  }

  isReady(): boolean {
    return this.ready;
  }

  private isIframeDocumentReady(): boolean {
    const { contentDocument, isConnected } = this.iframe;
    // A document of another site can't be read, so a connected frame counts as ready.
    if (!contentDocument) return isConnected;
    const { body } = contentDocument;
    return Boolean(this.requiresContent ? body?.firstChild : body);
  }

  private check(): void {
    if (!this.isIframeDocumentReady()) return;
    this.ready = true;
    this.stop();
    this.dispatchEvent('ifload');
  }

  private stop(): void {
    clearInterval(this.timer);
    this.sources.removeAll();
  }

  protected override releaseResources(): void {
    this.stop();
    super.releaseResources();
  }
}

/** Returns the frame's `<body>`, or nothing if the frame shows another site. */
export const getIframeBody = ({ contentDocument }: HTMLIFrameElement) => contentDocument?.body;
