import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { setGuardedInterval } from '../../../base/timing/timers';

const CHECK_MS = 100;

/** Raises "ifload" once the document in a frame is there. Frames that a script fills tell of it too early or never. */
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
    // That of another site can't be read, but it has come.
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

/** None in a frame of another site. */
export const getIframeBody = ({ contentDocument }: HTMLIFrameElement) => contentDocument?.body;
