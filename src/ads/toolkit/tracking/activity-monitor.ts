import { makeSingleton } from '../../../base/events/disposable';
import type { Event } from '../../../base/events/event-dispatcher';
import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from '../../../base/timing/timers';
import { hasOwn } from '../../../base/values/own-properties';
import { getElementBounds } from '../core/element-measures';
import { drawRandomId } from '../core/session';
import { ActivityEventSource } from './activity-events';
import type { ActivityChannel, VideoMetadataProvider, ViewabilityReport } from './direct-monitor';
import { isLoggingEnabled, sendAdsSdkLogPing } from './log-ping';

/** How long to wait for an answer of the page, in ms. */
const ANSWER_TIMEOUT = 200;
const LOG_ID = 43;

interface PendingRequest {
  readonly timer: TimerHandle;
  readonly onAnswer: (answer: unknown) => void;
}

/** A message of the channel "activityMonitor". */
interface ActivityMessage extends Event {
  readonly messageType: string;
  readonly data: Readonly<Record<string, unknown>>;
}

/** For a toolkit outside the service's player: asks the page how much of an ad is seen. */
export class ActivityMonitor extends ActivityEventSource {
  private channel: ActivityChannel | undefined;
  private readonly pending = new Map<number, PendingRequest>();
  private lastEventId = 0;
  /** Id by which the page finds the element in which the ad shows. */
  osdId = '';
  private overlayElement: Element | undefined;
  /** Returns the state of the ad's video, for the code that measures how much of the ad is seen. */
  videoMetadataProvider: VideoMetadataProvider | undefined;
  /** Descriptions of the page for tracking addresses. */
  pageSignals: readonly string[] | undefined;
  private engagement: { readonly text: string; readonly time: number } | undefined;
  private loggedSendTime = -1;

  connect(channel: ActivityChannel): void {
    this.channel = channel;
    channel.listen('activityMonitor', (message: ActivityMessage) => this.handleActivityMessage(message));
  }

  /** Passes a description of the place where the ad will show, for ad servers, to `onAnswer`. */
  fetchAdTagUrl(onAnswer: (engagement: string) => void): void {
    const { channel, engagement, osdId } = this;
    if (!channel) onAnswer('');
    else if (engagement) onAnswer(`${engagement.text}_ct${Date.now() - engagement.time}`);
    else {
      const eventId = this.addRequest(onAnswer, 'timeout');
      channel.send('activityMonitor', 'fetchAdTagUrl', { osdId, eventId, ...this.logSending() });
    }
  }

  private logSending(): { loggingId: number } | undefined {
    if (!isLoggingEnabled()) return undefined;
    const loggingId = drawRandomId();
    this.loggedSendTime = Date.now();
    sendAdsSdkLogPing(LOG_ID, { step: 'sendingMessage', logid: loggingId, time: this.loggedSendTime });
    return { loggingId };
  }

  setOverlay(overlay: Element | undefined): void {
    this.overlayElement = overlay;
  }

  reportVastEvent(vastEvent: string, queryId: string, onAnswer: (report: ViewabilityReport) => void): void {
    const { channel, osdId, overlayElement } = this;
    if (!channel) {
      onAnswer({});
      return;
    }
    const { width, height } = overlayElement ? getElementBounds(overlayElement) : { width: 0, height: 0 };
    channel.send('activityMonitor', 'reportVastEvent', {
      queryId,
      vastEvent,
      ...(osdId && { osdId }),
      isOverlay: Boolean(overlayElement),
      ...(overlayElement && { overlayBounds: { width, height } }),
      eventId: this.addRequest(onAnswer, { viewability: 'timeout' }),
    });
  }

  /**
   * Waits for an answer, and returns the id of the question. Calls `onAnswer` once: with the answer or, after the time
   * limit, with `lateAnswer`.
   */
  private addRequest<Answer>(onAnswer: (answer: Answer) => void, lateAnswer: Answer): number {
    const eventId = ++this.lastEventId;
    const timer = setGuardedTimeout(() => this.answerRequest(eventId, lateAnswer), ANSWER_TIMEOUT);
    this.pending.set(eventId, { timer, onAnswer: onAnswer as PendingRequest['onAnswer'] });
    return eventId;
  }

  private answerRequest(eventId: unknown, answer: unknown): void {
    const request = this.pending.get(eventId as number);
    if (!request) return;
    this.pending.delete(eventId as number);
    clearGuardedTimeout(request.timer);
    request.onAnswer(answer);
  }

  private handleActivityMessage({ data, messageType }: ActivityMessage): void {
    const { engagementString, eventId, eventName, queryId, viewabilityString } = data as Record<string, string>;
    const handlers: Readonly<Record<string, () => void>> = {
      viewability: () => this.answerRequest(eventId, data.viewabilityData),
      engagement: () => {
        this.logAnswer(data);
        this.answerRequest(eventId, engagementString);
      },
      engagementData: () => {
        this.engagement = { text: engagementString, time: Date.now() };
      },
      pageSignals: () => {
        this.pageSignals = data.pageSignals as readonly string[];
      },
      measurableImpression: () => this.raiseMeasurableImpression(queryId, viewabilityString),
      viewableImpression: () => this.raiseViewableImpression(queryId, viewabilityString),
      externalActivityEvent: () => this.raiseExternalActivityEvent(queryId, viewabilityString, eventName),
    };
    if (hasOwn(handlers, messageType)) handlers[messageType]();
  }

  private logAnswer({ eventId, loggingId }: ActivityMessage['data']): void {
    if (!isLoggingEnabled() || loggingId === undefined) return;
    const time = Date.now();
    sendAdsSdkLogPing(LOG_ID, {
      step: 'receivedResponse',
      time,
      timeout: !this.pending.has(eventId as number),
      logid: loggingId,
      timediff: this.loggedSendTime < 0 ? -1 : time - this.loggedSendTime,
    });
  }
}

export const getActivityMonitor = /* @__PURE__ */ makeSingleton(ActivityMonitor);
