import { logWarning } from '../logging/error-log';
import { getConfigValue, getConfigValueOrUndefined, getExperimentFlag } from '../page/config-registry';
import { getPageGlobal } from '../page/page-globals';
import { privacyEnhancedHost } from '../page/service-settings';
import { getCookie } from '../storage/cookies';
import { createSha1, normalizeOrigin } from './origin-and-digest';
import type { HeaderRecord } from './request-headers';
import { type RequestOptions, sendFetchRequest, sendPostRequest } from './requests';

export interface CorewireRequestOptions {
  onSuccess?(body: unknown): void;
  onError?(body: unknown): void;
  onTimedOut?(): void;
  /** Milliseconds until the request counts as failed. */
  timeout?: number;
  /** Whether the request is stored until the service has acknowledged it. Has no effect without a `RequestStore`. */
  retry?: boolean;
}

/** Stores requests, so that a later page can send them again. Only the script `reports.js` contains such a store. */
export interface RequestStore {
  /** Returns the stored request's id, or undefined if the request must not be stored. */
  storeRequestForRetry(
    endpoint: string,
    body: object,
    authHeaders: HeaderRecord,
    useBearerToken: boolean,
  ): string | undefined;
  removeStoredRequest(id: string): void;
  /** Schedules a job that sends old requests again, with the identity of `client`. */
  scheduleRetryPass(client: CorewireClient): void;
}

let requestStore: RequestStore | undefined;

export function setRequestStore(store: RequestStore | undefined): void {
  requestStore = store;
}

/** Identity and address of a client of the service's internal API. By default, they come from the page's settings. */
export class CorewireClient {
  declare readonly corewireApiKey?: string;
  declare readonly corewireApiVersion?: string;
  declare readonly clientName: string;
  declare readonly corewireContextClientVersion?: string;
  /** The language of the player's texts. */
  declare readonly hl?: string;
  /** The viewer's country or region. */
  declare readonly gl?: string;
  /** Scheme and host of every request. Empty for the page's own scheme and host. */
  declare readonly hostOverride: string;
  /** Whether requests are authorized by the page's access token instead of its session. */
  declare readonly useBearerToken?: boolean;

  constructor(record: CorewireClient = readPageClient()) {
    Object.assign(this, record);
    requestStore?.scheduleRetryPass(this);
  }
}

function readPageClient(): CorewireClient {
  return {
    corewireApiKey: getConfigValueOrUndefined('COREWIRE_API_KEY'),
    corewireApiVersion: getConfigValueOrUndefined('COREWIRE_API_VERSION'),
    clientName: getConfigValue('COREWIRE_CONTEXT_CLIENT_NAME', 'WEB'),
    corewireContextClientVersion: getConfigValueOrUndefined('COREWIRE_CONTEXT_CLIENT_VERSION'),
    hl: getConfigValueOrUndefined('COREWIRE_CONTEXT_HL'),
    gl: getConfigValueOrUndefined('COREWIRE_CONTEXT_GL'),
    hostOverride: getConfigValue('COREWIRE_HOST_OVERRIDE', ''),
    useBearerToken: Boolean(getConfigValueOrUndefined('COREWIRE_USE_THIRD_PARTY_AUTH')),
  };
}

export interface CorewireContext {
  client: Record<string, string | undefined>;
  user?: Record<string, unknown>;
}

/** Returns the part of every request body that describes the sender. */
export function buildCorewireContext(client: CorewireClient): CorewireContext {
  const { hl, gl, clientName, corewireContextClientVersion: clientVersion } = client;
  const pixelRatio = window.devicePixelRatio;
  const screenDensityFloat = pixelRatio && pixelRatio !== 1 ? String(pixelRatio) : undefined;
  const onBehalfOfUser = getConfigValueOrUndefined('DELEGATED_SESSION_ID');
  return {
    client: { hl, gl, clientName, clientVersion, screenDensityFloat },
    ...(onBehalfOfUser ? { user: { onBehalfOfUser } } : undefined),
  };
}

/** Returns the headers that identify the viewer. The privacy-enhanced site gets only the visitor's id. */
export function buildCorewireAuthHeaders(useBearerToken: boolean, hostPrefix: string): HeaderRecord {
  const headers: HeaderRecord = { 'X-Norb-Visitor-Id': getConfigValue('VISITOR_DATA', '') };
  if (hostPrefix.includes(privacyEnhancedHost)) return headers;
  const authorization = useBearerToken ? getBearerAuthorization() : getSessionAuthorization();
  if (authorization) {
    headers.Authorization = authorization;
    headers['X-Norb-AuthUser'] = String(getConfigValue('SESSION_INDEX', 0));
  }
  return headers;
}

function getBearerAuthorization(): string {
  const auth = getPageGlobal<{ getToken?(): { access_token?: string } | null }>('quorl.auth');
  const token = auth?.getToken?.()?.access_token;
  return token ? `Bearer ${token}` : '';
}

/**
 * Returns a digest of time, session and origin. It proves the session to the service without sending it. "" if nobody
 * is signed in.
 */
export function getSessionAuthorization(): string {
  const session = getSessionCookie();
  if (!session) return '';
  const seconds = Math.floor(Date.now() / 1000);
  const digest = createSha1();
  digest.update(`${seconds} ${session} ${normalizeOrigin(location.href)}`);
  return `ZVSESSIONHASH ${seconds}_${digest.hexDigest()}`;
}

/** Returns the session's cookie, which stays the same until the viewer signs out. Undefined if nobody is signed in. */
export function getSessionCookie(): string | undefined {
  return getCookie('ZVSESSION');
}

/** Posts a body to the service's internal API. The callbacks in `options` get the answer. */
export function sendCorewireRequest(
  client: CorewireClient,
  endpoint: string,
  body: object,
  options: CorewireRequestOptions = {},
): void {
  if (!getConfigValueOrUndefined('VISITOR_DATA') && Math.random() < 0.01) {
    logWarning(new Error('Missing VISITOR_DATA when sending corewire request.'));
  }
  const { corewireApiKey, corewireApiVersion, hostOverride, useBearerToken = false } = client;
  const authHeaders = buildCorewireAuthHeaders(useBearerToken, hostOverride);
  const headers: HeaderRecord = { 'Content-Type': 'application/json', ...authHeaders };
  if (headers.Authorization && !hostOverride) headers['x-origin'] = location.origin;

  const mayStore =
    options.retry && getExperimentFlag('retry_web_logging_batches') && !hostOverride.includes(privacyEnhancedHost);
  const storedId = mayStore
    ? requestStore?.storeRequestForRetry(endpoint, body, authHeaders, useBearerToken)
    : undefined;
  const forgetStored = () => {
    if (storedId) requestStore?.removeStoredRequest(storedId);
  };

  const url = `${hostOverride}/zvi/${corewireApiVersion}/${endpoint}?alt=json&key=${corewireApiKey}`;
  const handleSuccess = (answer: unknown) => {
    forgetStored();
    options.onSuccess?.(answer);
  };
  try {
    send(url, {
      method: 'POST',
      headers,
      formParams: body as Record<string, unknown>,
      formEncoding: 'JSON',
      withCredentials: true,
      timeout: options.timeout,
      onSuccess: (_request, answer) => handleSuccess(answer),
      onFetchSuccess: handleSuccess,
      onError: (_request, answer) => options.onError?.(answer),
      onFetchError: (answer) => options.onError?.(answer),
      onTimedOut: () => options.onTimedOut?.(),
      onFetchTimedOut: () => options.onTimedOut?.(),
    });
  } catch (error) {
    if ((error as Error).name !== 'InvalidAccessError') throw error;
    forgetStored();
    logWarning(new Error('An extension is blocking network request.'));
    return;
  }
  if (storedId) requestStore?.scheduleRetryPass(client);
}

function send(url: string, options: RequestOptions): void {
  if (getExperimentFlag('use_fetch_for_op_xhr')) sendFetchRequest(url, options);
  else sendPostRequest(url, options);
}
