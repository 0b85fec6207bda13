/*
 * Collects logged payloads in a page-wide queue and sends them in batches. The queue is sorted by
 * endpoint and then by credential token, since a request can carry only one token. A payload
 * either fills its group, which flushes the queue at once, or restarts a timer that flushes it
 * later. A flush builds one request per group, with a context, a time and a batch number. Queue,
 * token targets and statistics are page globals, while clients, timer and the last batch's
 * duration belong to each batcher.
 */
import { getMsSinceLastActivity } from '../dom/user-activity';
import {
  buildCorewireContext,
  CorewireClient,
  type CorewireContext,
  sendCorewireRequest,
} from '../net/internal-api-client';
import { getConfigValue, getConfigValueOrUndefined, getExperimentFlag, setConfigValues } from '../page/config-registry';
import { nowMs } from '../page/page-clock';
import { adoptPageGlobal } from '../page/page-globals';
import { clearGuardedTimeout, setGuardedTimeout } from '../timing/timers';

export type LogEndpoint = 'log_event' | 'log_interaction';
export type LogPayload = Record<string, unknown>;

/** A token with which an event is counted for the owner of a video or playlist. */
export interface CredentialTokenInfo {
  token: string;
  videoId?: string;
  playlistId?: string;
}

export interface LogRequest {
  endpoint: LogEndpoint;
  payload: LogPayload;
  tokenInfo?: CredentialTokenInfo;
}

type TargetId = { videoId?: string; playlistId?: string };
/**
 * Payloads by token. Those without a token are under the empty string.
 */
type TokenGroups = Record<string, LogPayload[]>;

interface DispatchStats {
  dispatchedEventCount?: number;
  previousDispatchMs?: number;
  averageTimeBetweenDispatchesMs?: number;
  diffCount?: number;
}

interface ClientEventId {
  serializedEventId: string;
  clientCounter: number;
}

const PAYLOAD_FIELDS: Record<LogEndpoint, string> = { log_event: 'events', log_interaction: 'interactions' };
const DEFAULT_BATCH_SIZE = 20;
const MAX_CLIENT_COUNTER = 65535;

/**
 * These are functions so that each use reads the page global anew, and creates it if it is
 * missing.
 */
const getQueue = () =>
  adoptPageGlobal<Partial<Record<LogEndpoint, TokenGroups>>>('zvLoggingTransportLogPayloadsQueue_', () => ({}));
const getTargetIds = () =>
  adoptPageGlobal<Record<string, TargetId>>('zvLoggingTransportTokensToCttTargetIds_', () => ({}));
const getDispatchStats = () =>
  adoptPageGlobal<Record<string, DispatchStats>>('zvLoggingTransportDispatchedStats_', () => ({}));

/**
 * Sends logged payloads in batches. All scripts of the page share the queue: a script that sends its payloads also
 * sends those of other scripts, if it has a client for their endpoint.
 */
export class EventLogBatcher {
  /**
   * Holds clients only for endpoints to which this batcher has queued something. This decides what
   * it may send in a flush.
   */
  private readonly clients: Partial<Record<LogEndpoint, CorewireClient>> = {};
  private timer = 0;
  private previousBatchId: ClientEventId | undefined;
  /**
   * 0 means that no duration is known: the last batch is unanswered, or its duration has been
   * reported.
   */
  private previousRoundtripMs = 0;

  enqueueLogPayload(
    { endpoint, payload, tokenInfo }: LogRequest,
    clientClass: new () => CorewireClient = CorewireClient,
  ): void {
    // The queue keeps only the token itself, so its target is remembered here until the batch is
    // built.
    if (tokenInfo) getTargetIds()[tokenInfo.token] = toTargetId(tokenInfo);
    const groups = (getQueue()[endpoint] ??= {});
    const group = (groups[tokenInfo?.token ?? ''] ??= []);
    group.push(payload);
    this.clients[endpoint] = new clientClass();
    // A flag that is missing, 0 or not a number gives the default of 20.
    const batchSize = Number(getExperimentFlag('web_logging_max_batch')) || DEFAULT_BATCH_SIZE;
    // The size is that of one token's group, but reaching it flushes the other groups and
    // endpoints as well.
    if (group.length >= batchSize) this.flushLogQueues();
    else this.armLogBatchTimer();
  }

  /** Restarts the timer with each payload: the queue is sent when nothing has been logged for a while. */
  armLogBatchTimer(): void {
    clearGuardedTimeout(this.timer);
    this.timer = setGuardedTimeout(() => this.flushLogQueues(), getConfigValue('LOGGING_BATCH_TIMEOUT', 10000));
  }

  flushLogQueues(): void {
    // A flush caused by a full group comes before the timer has fired, which would otherwise flush
    // again.
    clearGuardedTimeout(this.timer);
    const queue = getQueue();
    for (const endpoint of Object.keys(queue) as LogEndpoint[]) {
      const client = this.clients[endpoint];
      // Another script queued these payloads, and this batcher has no client for them. They stay
      // in the queue.
      if (!client) continue;
      this.dispatchLogBatches(endpoint, client);
      delete queue[endpoint];
    }
    // Endpoints skipped above are still queued, so the timer runs again until a script with a
    // client has sent them.
    if (Object.keys(queue).length) this.armLogBatchTimer();
  }

  dispatchLogBatches(endpoint: LogEndpoint, client: CorewireClient): void {
    const stats = (getDispatchStats()[endpoint] ??= {});
    const now = Math.round(nowMs());
    const groups = getQueue()[endpoint] ?? {};
    for (const token of Object.keys(groups)) {
      const payloads = groups[token];
      // Removes the group from the queue before it is sent: a payload that can't be sent must not block all later ones.
      delete groups[token];
      // Counts payloads, not requests: a batch of 20 events adds 20.
      stats.dispatchedEventCount = (stats.dispatchedEventCount ?? 0) + payloads.length;
      const context = buildCorewireContext(client);
      const body: Record<string, unknown> = { context, [PAYLOAD_FIELDS[endpoint]]: payloads };
      // Needs the token's original context object: `body` refers to the same one, so the user data
      // added to it ends up in the request.
      addCredentialToken(body, context, token);
      body.requestTimeMs = now;
      this.addClientEventId(body);
      this.send(client, endpoint, body);
    }
    // Runs once per endpoint and flush, however many groups were sent, so the average measures the
    // time between flushes.
    countDispatch(stats, now);
  }

  /**
   * Only `log_event` requests ask for a retry. The time of sending is kept so that a successful
   * answer can tell the duration.
   */
  private send(client: CorewireClient, endpoint: LogEndpoint, body: Record<string, unknown>): void {
    const sentAt = nowMs();
    sendCorewireRequest(client, endpoint, body, {
      retry: endpoint === 'log_event',
      onSuccess: () => {
        this.previousRoundtripMs = nowMs() - sentAt;
      },
    });
  }

  /** Adds the batch's number within the page view, and how long the request of the previous batch took. */
  private addClientEventId(body: Record<string, unknown>): void {
    const serializedEventId = getConfigValueOrUndefined<string>('EVENT_ID');
    if (!serializedEventId) return;
    // The counter is in the page's settings, so it goes on from the last stored number. The first
    // batch gets 1, and the one after 65535 gets 1 again.
    const nextCounter = getConfigValue('BATCH_CLIENT_COUNTER', 0) + 1;
    const clientCounter = nextCounter > MAX_CLIENT_COUNTER ? 1 : nextCounter;
    setConfigValues('BATCH_CLIENT_COUNTER', clientCounter);
    const batchId = { serializedEventId, clientCounter };
    body.serializedClientEventId = batchId;
    // Requires an answer to the previous batch. The reset below makes sure that a duration is
    // reported with one batch only.
    if (getExperimentFlag('log_gel_rtt_web') && this.previousBatchId && this.previousRoundtripMs) {
      body.previousBatchInfo = {
        serializedClientEventId: this.previousBatchId,
        roundtripMs: this.previousRoundtripMs,
      };
    }
    this.previousBatchId = batchId;
    this.previousRoundtripMs = 0;
  }
}

const batcher = /* @__PURE__ */ new EventLogBatcher();

/** Queues a payload, which is sent with the next batch. */
export function enqueueLogPayload(request: LogRequest, clientClass?: new () => CorewireClient): void {
  batcher.enqueueLogPayload(request, clientClass);
}

/** Logs `{ [eventName]: event }`, together with the time and the viewer's last activity. */
export function logGenericEvent(
  eventName: string,
  event: object,
  eventTimeMs?: number,
  tokenInfo?: CredentialTokenInfo,
): void {
  // With an explicit time, the event may lie in the past. The time since the last activity is
  // measured from now, so -1 is logged instead.
  const payload = {
    eventTimeMs: Math.round(eventTimeMs ?? nowMs()),
    [eventName]: event,
    context: { lastActivityMs: String(eventTimeMs === undefined ? getMsSinceLastActivity() : -1) },
  };
  enqueueLogPayload({ endpoint: 'log_event', payload, tokenInfo });
}

/**
 * A video takes precedence if both ids are given. With neither, the result is empty and the batch
 * is sent without its token.
 */
function toTargetId({ videoId, playlistId }: CredentialTokenInfo): TargetId {
  if (videoId) return { videoId };
  return playlistId ? { playlistId } : {};
}

function addCredentialToken(body: Record<string, unknown>, context: CorewireContext, token: string): void {
  const targetIds = getTargetIds();
  const target = targetIds[token];
  // Removes the entry even if it turns out to be unusable, so that the shared table doesn't keep
  // tokens that have been handled.
  delete targetIds[token];
  if (!target?.videoId && !target?.playlistId) return;
  body.credentialTransferTokenTargetId = target;
  context.user = {
    ...context.user,
    credentialTransferTokens: [{ token, scope: target.videoId ? 'VIDEO' : 'PLAYLIST' }],
  };
}

/**
 * Keeps a running average without storing the single intervals. With an average of 10000 ms from
 * one interval, a new one of 4000 ms gives (10000 * 1 + 4000) / 2 = 7000. The first flush has no
 * predecessor and only sets the time.
 */
function countDispatch(stats: DispatchStats, now: number): void {
  if (stats.previousDispatchMs) {
    const diff = now - stats.previousDispatchMs;
    const count = stats.diffCount ?? 0;
    const average = stats.averageTimeBetweenDispatchesMs ?? 0;
    stats.averageTimeBetweenDispatchesMs = (average * count + diff) / (count + 1);
    stats.diffCount = count + 1;
  }
  stats.previousDispatchMs = now;
}
