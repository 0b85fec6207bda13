/*
 * Keeps copies of log requests in persistent storage and gives old ones one more attempt. Each
 * change reads the whole table of requests, alters it and writes it back under one key. A retry
 * pass takes the old entries out of the table first, then sends those whose stored fingerprint
 * equals the current viewer's. The fingerprint is built in the same way when storing and when
 * retrying, as the comparison depends on it.
 */
import {
  buildCorewireAuthHeaders,
  type CorewireClient,
  type CorewireContext,
  getSessionCookie,
  type RequestStore,
  sendCorewireRequest,
} from '../net/internal-api-client';
import { createSha1 } from '../net/origin-and-digest';
import type { HeaderRecord } from '../net/request-headers';
import { getConfigValue } from '../page/config-registry';
import { nowMs } from '../page/page-clock';
import { PersistentStore } from '../storage/persistent-store';
import { addScheduledJob } from '../timing/job-scheduler';

const LIFETIME_SECONDS = 86400;
/**
 * Younger requests are left alone, as their answer may still be on its way. An age of exactly
 * 60000 ms already counts as old.
 */
const RETRY_AGE = 60000;
const PASS_DELAY = 5000;

interface LogBatch {
  context?: CorewireContext;
  requestTimeMs?: number;
}

interface StoredRequest {
  method: string;
  request: LogBatch;
  authState: HeaderRecord;
  requestTime: number;
}

type StoredRequests = Record<string, StoredRequest>;

/** Stores log batches until the service has acknowledged them. Sends lost ones again, also from a later page. */
export class LogRetryStore implements RequestStore {
  private readonly store = new PersistentStore();

  /**
   * Stores a request, and returns its id. Returns undefined for requests that contain credentials, which aren't stored.
   */
  storeRequestForRetry(
    method: string,
    request: LogBatch,
    authHeaders: HeaderRecord,
    useBearerToken: boolean,
  ): string | undefined {
    if (useBearerToken || request.context?.user?.credentialTransferTokens) return undefined;
    // A missing or unreadable counter gives NaN, so numbering starts at 1. The counter is stored
    // too, so a later page continues it.
    const id = Number(this.store.get('nextId', true)) || 1;
    this.store.set('nextId', id + 1, LIFETIME_SECONDS, true);
    const requests = this.readRequests();
    requests[id] = {
      method,
      request,
      authState: getAuthStateFingerprint(authHeaders),
      requestTime: Math.round(nowMs()),
    };
    this.writeRequests(requests);
    return String(id);
  }

  removeStoredRequest(id: string): void {
    const requests = this.readRequests();
    delete requests[id];
    this.writeRequests(requests);
  }

  scheduleRetryPass(client: CorewireClient): void {
    addScheduledJob(() => this.retryStoredRequests(client), 0, PASS_DELAY);
  }

  /** Sends stored requests again. Those from before the viewer signed in or out are dropped. */
  retryStoredRequests(client: CorewireClient): void {
    const requests = this.readRequests();
    const now = nowMs();
    const oldIds = Object.keys(requests).filter((id) => now - requests[id].requestTime >= RETRY_AGE);
    if (!oldIds.length) return;
    const oldRequests = oldIds.map((id) => requests[id]);
    // Removes the requests before sending them: a second pass then finds nothing to repeat, and a
    // failure while sending can't bring them back.
    for (const id of oldIds) delete requests[id];
    this.writeRequests(requests);

    const authState = getAuthStateFingerprint(buildCorewireAuthHeaders(false, ''));
    for (const { method, request, authState: storedState } of oldRequests) {
      if (!isSameRecord(authState, storedState)) continue;
      // Sets only the time of the request to now. The payloads keep the times they were logged
      // with.
      if (request.requestTimeMs) request.requestTimeMs = Math.round(now);
      sendCorewireRequest(client, method, request);
    }
  }

  private readRequests(): StoredRequests {
    return (this.store.get('requests', true) as StoredRequests | undefined) ?? {};
  }

  private writeRequests(requests: StoredRequests): void {
    this.store.set('requests', requests, LIFETIME_SECONDS, true);
  }
}

/** Returns what identifies the viewer of a request: the headers, but a hash in place of the credentials. */
export function getAuthStateFingerprint(authHeaders: HeaderRecord): HeaderRecord {
  // Works on a copy, because the caller's headers still need their `Authorization` entry.
  const fingerprint = { ...authHeaders };
  delete fingerprint.Authorization;
  const session = getSessionCookie();
  // Without a session cookie there is no `hash` key at all, so signing in or out changes the
  // number of keys and the comparison fails.
  if (session) {
    const digest = createSha1();
    digest.update(getConfigValue('COREWIRE_API_KEY', '') + session);
    fingerprint.hash = toWebSafeBase64(digest.digest());
  }
  return fingerprint;
}

function toWebSafeBase64(bytes: ArrayLike<number>): string {
  // Swaps the three characters of base64 that have a meaning in URLs: "a+b/c=" becomes "a-b_c.".
  const replacements: Record<string, string> = { '+': '-', '/': '_', '=': '.' };
  return btoa(String.fromCharCode(...Array.from(bytes))).replace(/[+/=]/g, (character) => replacements[character]);
}

function isSameRecord(a: HeaderRecord, b: HeaderRecord): boolean {
  // The count catches keys that only `b` has, since the loop looks only at those of `a`. The order
  // of the keys doesn't matter.
  const keys = Object.keys(a);
  return keys.length === Object.keys(b).length && keys.every((key) => a[key] === b[key]);
}
