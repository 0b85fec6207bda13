import { ListenerGroup } from '../../../base/events/listener-group';
import { toolkitHost } from '../../../base/page/ad-server-settings';
import { adoptPageGlobal } from '../../../base/page/page-globals';
import { SdkFrameMessageRouter, type SdkFrameRoutedEvent } from '../display/frame-message-router';
import { attempt, isPublisherTagPresent, type PublisherWindow } from '../display/publisher-tag';

const MESSAGES = 'vexa';

interface RequestData {
  readonly scope?: 'proxy' | 'pubads' | 'companionAds' | 'console' | null;
  readonly args?: readonly unknown[];
  /** The result of the called function. Only set in the answer. */
  returnValue?: unknown;
}

type Methods = Readonly<Record<string, unknown>> | undefined;

/** Functions of the page that return and fill the companion slots. */
const slotFunctions = ['norbixGetCompanionAdSlots', 'norbixSetCompanionAdContents'];

/** Lets frames of the toolkit use the page's ad library, which they can't access directly. */
export class PublisherTagProxy extends ListenerGroup {
  private readonly frames = this.registerDisposable(new SdkFrameMessageRouter(MESSAGES, true));
  /** If this frame has no ad library, passes requests on to the page around it. */
  private readonly relay: SdkFrameMessageRouter | undefined;

  constructor() {
    super();
    if (!isPublisherTagPresent(window) && window !== window.top) {
      this.relay = this.registerDisposable(new SdkFrameMessageRouter(MESSAGES, false));
      this.listen(this.relay, MESSAGES, (answer: SdkFrameRoutedEvent) => this.frames.send(answer));
    }
    this.listen(this.frames, MESSAGES, this.handleRequest);
  }

  private handleRequest(request: SdkFrameRoutedEvent): void {
    if (!isToolkitOrigin(request.getOrigin())) return;
    const { relay } = this;
    if (relay) {
      relay.openRouterChannel(request.channelName, request.sessionId, window.parent);
      relay.send(request);
      return;
    }
    const data = request.data as RequestData;
    const answer = attempt(() => answerRequest(request.messageType, data));
    if (answer === undefined) return;
    data.returnValue = answer;
    // Sends the answer. If it contains objects that messages can't contain, this fails, and nothing is sent.
    attempt(() => this.frames.send(request));
  }
}

const isToolkitOrigin = (origin: string) => attempt(() => new URL(origin).host) === toolkitHost;

/** Calls a function of the page's ad library, and returns its result. If this is undefined, no answer is sent. */
function answerRequest(method: string, { args = [], scope }: RequestData): unknown {
  const page = window as PublisherWindow;
  const { vexatag } = page;
  if (scope === 'proxy') {
    if (method === 'isVexaPresent') return isPublisherTagPresent(page);
    return method === 'isConsolePresent' ? Boolean(vexatag?.console) : undefined;
  }
  if (scope === undefined || !isPublisherTagPresent(page)) return undefined;
  if (scope === 'pubads' || scope === 'companionAds') return callMethod(vexatag?.[scope]?.() as Methods, method, args);
  if (scope === 'console') callMethod(vexatag?.console, method, args);
  return scope === null && slotFunctions.includes(method) ? callMethod(page as never, method, args) : undefined;
}

function callMethod(owner: Methods, name: string, args: readonly unknown[]): unknown {
  const method = owner?.[name];
  return typeof method === 'function' ? method.apply(owner, args) : undefined;
}

/** Returns the same proxy for all scripts of the page. */
export const getPublisherTagProxy = () => adoptPageGlobal('norb.vak.vexaProxyInstance', () => new PublisherTagProxy());
