import { PromiseAjaxError, RequestCancelledError, sendPromiseRequest } from '../net/promise-requests';
import { isPrivateEmbed } from '../page/config-registry';
import { adoptPageGlobal, setPageGlobal } from '../page/page-globals';
import { adNetworkHost } from '../page/service-settings';
import { makeRejectedSyncPromise, makeResolvedSyncPromise } from '../timing/sync-promise';
import { clearGuardedTimeout, setGuardedTimeout } from '../timing/timers';
import { awaitAdIdToken, getAdIdToken } from './ad-identity-token';

/** Milliseconds to wait for each id. */
const REQUEST_TIMEOUT = 5000;
const REFRESH_DELAY = 30 * 60_000;
const RETRY_DELAY = 2 * 60_000;
const MAX_RETRIES = 2;

/** Each valid answer begins with this text, so that no other page can run the answer as a script. */
const ANSWER_PREFIX = ")]}'";

class WafrelMissingError extends Error {
  constructor() {
    super('Wafrel ID is missing from server');
  }
}

class WafrelError extends Error {
  readonly isMissing: boolean;
  readonly isTimeout: boolean;
  readonly isCanceled: boolean;

  constructor(cause: Error) {
    super(cause.message || cause.name);
    this.isMissing = cause instanceof WafrelMissingError;
    this.isTimeout = cause instanceof PromiseAjaxError && cause.errorCode === 'net.timeout';
    this.isCanceled = cause instanceof RequestCancelledError;
  }
}

export class KetraError extends Error {}

type IdGetter = () => PromiseLike<string>;

/** The id on the ad server: first the request for it, then the result of the latest request. */
let wafrelId: PromiseLike<string> | undefined;

/** Returns the viewer's id on the ad server. The first call requests it; after that it is refreshed regularly. */
export function getWafrelId(): PromiseLike<string> {
  if (isPrivateEmbed()) return makeRejectedSyncPromise(new Error('Wafrel ID is not available in private embed mode'));
  wafrelId ??= requestWafrelId(MAX_RETRIES);
  return wafrelId;
}

function requestWafrelId(retries: number): Promise<string> {
  return sendPromiseRequest(`//${adNetworkHost}/sitead/id`, {
    format: 'RAW',
    method: 'GET',
    timeout: REQUEST_TIMEOUT,
    withCredentials: true,
  })
    .then(({ responseText }) => readWafrelId(responseText))
    .then(
      (id) => {
        keepWafrelId(id, makeResolvedSyncPromise(id));
        scheduleWafrelIdRefresh(REFRESH_DELAY, MAX_RETRIES);
        return id;
      },
      (cause: Error) => {
        const error = new WafrelError(cause);
        keepWafrelId('', makeRejectedSyncPromise(error));
        if (retries > 0) scheduleWafrelIdRefresh(RETRY_DELAY, retries - 1);
        throw error;
      },
    );
}

function readWafrelId(text: string): string {
  if (!text.startsWith(ANSWER_PREFIX)) throw new WafrelMissingError();
  const { id, type = 1 } = JSON.parse(text.slice(ANSWER_PREFIX.length));
  if (!id || type > 1) throw new WafrelMissingError();
  return id;
}

function keepWafrelId(id: string, outcome: PromiseLike<string>): void {
  setPageGlobal('zv.ads.wafrel.lastId_', id);
  wafrelId = outcome;
}

function scheduleWafrelIdRefresh(delay: number, retries: number): void {
  setGuardedTimeout(() => requestWafrelId(retries).catch(() => {}), delay);
}

/**
 * Returns the viewer's id on the ad server, by the getter that the page provides. If there is none, `getWafrelId`
 * becomes the getter for all scripts.
 */
export function getWafrelIdOrOverride(): PromiseLike<string> {
  return callGetter(adoptPageGlobal<IdGetter>('zv.ads.wafrel.getId_', () => getWafrelId));
}

/** Returns the viewer's token, which a script of the ad service provides. */
export function getKetraId(): PromiseLike<string> {
  let token: string | undefined;
  let onToken = () => {};
  awaitAdIdToken(() => {
    token = getAdIdToken();
    onToken();
  });
  const getOutcome = () =>
    token ? makeResolvedSyncPromise(token) : makeRejectedSyncPromise<string>(new KetraError('ID is missing'));
  if (token !== undefined) return getOutcome();
  return new Promise((resolve, reject) => {
    const timer = setGuardedTimeout(() => reject(new KetraError('Timeout')), REQUEST_TIMEOUT);
    onToken = () => {
      clearGuardedTimeout(timer);
      resolve(getOutcome());
    };
  });
}

export function getKetraIdOrOverride(): PromiseLike<string> {
  return callGetter(adoptPageGlobal('zv.ads.ketra.getId_', () => getKetraId));
}

function callGetter(getId: IdGetter): PromiseLike<string> {
  try {
    return getId();
  } catch (error) {
    return makeRejectedSyncPromise(error);
  }
}
