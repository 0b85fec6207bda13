import { passScriptUrl } from '../dom/trusted-texts';
import { sendImagePing } from '../net/pings';
import { adoptPageGlobal } from '../page/page-globals';
import { adCookieDomain, adCookieDomainPattern, adNetworkHost, getAdIdentityUrl } from '../page/service-settings';
import { setGuardedTimeout } from '../timing/timers';

/*
 * Gets the viewer's advertising token from a script of the ad service. All scripts of the page share it by page
 * globals: two objects with numbers as keys, and the function that the ad service's script calls.
 */

const TOKEN = 1;
const FRESH_UNTIL = 2;
const VALID_UNTIL = 3;
const JAR = 4;
const STATUS = 5;
const PUCRD = 6;

interface TokenRecord {
  [TOKEN]: string;
  [FRESH_UNTIL]: number;
  [VALID_UNTIL]: number;
  [JAR]: string;
  [STATUS]?: number;
  [PUCRD]: string;
}

const noToken: TokenRecord = { [TOKEN]: '', [FRESH_UNTIL]: -1, [VALID_UNTIL]: -1, [JAR]: '', [PUCRD]: '' };

const COOKIE_DOMAIN = 1;
const CALLBACKS = 5;
const FLAG = 6;
const LIST = 7;
const PENDING_LOADS = 8;

interface LoadRecord {
  [COOKIE_DOMAIN]: string;
  [CALLBACKS]: (() => void)[];
  [FLAG]: boolean;
  [LIST]: unknown[];
  [PENDING_LOADS]: number;
}

const DELIVERED = 0;
const TIMED_OUT = 1;
const FAILED = 2;

/** Milliseconds. If the ad service's script takes longer, waiting for the token ends. */
const PATIENCE = 1000;

/** What the ad service's script passes to `processNorbixToken`. */
interface TokenResponse {
  newToken?: string;
  freshLifetimeSecs?: number | string;
  validLifetimeSecs?: number | string;
  jar?: string;
  pucrd?: string;
}

/** Returns the two shared objects. Sets their entries to defaults where another script has left invalid ones. */
function initAdIdTokenState(): { token: TokenRecord; loads: LoadRecord } {
  const token = adoptPageGlobal('norbixToken', () => ({ ...noToken }));
  const isKept = token[TOKEN] && token[VALID_UNTIL] > Date.now() && token[FRESH_UNTIL] > 0;
  if (!isKept) Object.assign(token, noToken);
  const loads = adoptPageGlobal('norbixIMState', () => ({}) as LoadRecord);
  if (!isAdCookieDomain(loads[COOKIE_DOMAIN])) loads[COOKIE_DOMAIN] = adCookieDomain;
  if (!Array.isArray(loads[CALLBACKS])) loads[CALLBACKS] = [];
  if (typeof loads[FLAG] !== 'boolean') loads[FLAG] = false;
  if (!Array.isArray(loads[LIST])) loads[LIST] = [];
  if (typeof loads[PENDING_LOADS] !== 'number') loads[PENDING_LOADS] = 0;
  return { token, loads };
}

function isAdCookieDomain(domain: unknown): boolean {
  return typeof domain === 'string' && adCookieDomainPattern.test(domain);
}

export function getAdIdToken(): string {
  return initAdIdTokenState().token[TOKEN];
}

/**
 * Calls back once there is a token, or once loading it has failed. If the known token is valid, but has to be renewed,
 * calls back at once.
 */
export function awaitAdIdToken(callback: () => void): void {
  adoptPageGlobal('processNorbixToken', () => processNorbixToken);
  const { token, loads } = initAdIdTokenState();
  const isValid = token[VALID_UNTIL] >= Date.now();
  if (token[STATUS] || isValid) runCallback(callback);
  else loads[CALLBACKS].push(callback);
  if (!isValid || token[FRESH_UNTIL] < Date.now()) loadIntegratorScript();
}

/**
 * Runs the callback. If it throws, the error is thrown again in a later task, so that the other callbacks still run.
 */
function runCallback(callback: () => void): void {
  try {
    callback();
  } catch (error) {
    setTimeout(() => {
      throw error;
    });
  }
}

function loadIntegratorScript(): void {
  const { loads } = initAdIdTokenState();
  if (loads[PENDING_LOADS] > 0) return;
  for (const domain of new Set([loads[COOKIE_DOMAIN], adCookieDomain])) {
    insertScript(buildIntegratorScriptUrl(domain));
    loads[PENDING_LOADS]++;
  }
  setGuardedTimeout(() => processNorbixToken({ newToken: 'FBT' }, TIMED_OUT), PATIENCE);
}

function buildIntegratorScriptUrl(domain: string): string {
  const { token } = initAdIdTokenState();
  const known = token[VALID_UNTIL] >= Date.now() ? `&adsid=${encodeURIComponent(token[TOKEN])}` : '';
  return `${getAdIdentityUrl(domain)}?domain=${encodeURIComponent(location.hostname)}${known}`;
}

function insertScript(url: string): void {
  const nonce = document.querySelector<HTMLScriptElement>('script[nonce]')?.nonce;
  const script = document.createElement('script');
  const preload = document.createElement('link');
  Object.assign(preload, { rel: 'preload', as: 'script', href: url });
  script.onerror = () => processNorbixToken({}, FAILED);
  script.src = passScriptUrl(url);
  for (const element of [preload, script]) {
    if (nonce) element.nonce = nonce;
    (document.head ?? document.body ?? document.documentElement).appendChild(element);
  }
}

/**
 * Stores the new token, and runs the waiting callbacks. The ad service's script calls this function by its global name.
 */
function processNorbixToken(response: TokenResponse, status = DELIVERED): void {
  const { newToken = '', jar = '', pucrd = '' } = response;
  const freshSeconds = Number.parseInt(String(response.freshLifetimeSecs), 10);
  const validSeconds = Number.parseInt(String(response.validLifetimeSecs), 10);
  const { token, loads } = initAdIdTokenState();
  loads[PENDING_LOADS] = status === TIMED_OUT ? 0 : Math.max(0, loads[PENDING_LOADS] - 1);
  const isLoading = loads[PENDING_LOADS] > 0;
  const now = Date.now();
  const isExpired = token[VALID_UNTIL] < now;
  const isText = newToken && typeof newToken === 'string' && typeof jar === 'string';
  const isDelivered = status === DELIVERED && isText && newToken !== 'NT' && freshSeconds > 0 && validSeconds > 0;
  const isRefused = newToken === 'NT' && !isLoading && (isExpired || token[TOKEN] === 'NT');
  if (isDelivered || isRefused || (isExpired && status !== DELIVERED)) {
    const freshUntil = now + 1000 * freshSeconds;
    const validUntil = now + 1000 * validSeconds;
    const delivered: TokenRecord = {
      [TOKEN]: newToken,
      [FRESH_UNTIL]: freshUntil,
      [VALID_UNTIL]: validUntil,
      [JAR]: jar,
      [STATUS]: status,
      [PUCRD]: pucrd,
    };
    Object.assign(token, delivered);
    if (Math.random() < 1e-5) sendImagePing(`//${adNetworkHost}/sitead/gen_204?id=imerr&err=${status}`);
    // Sets the token to its defaults if it has no lifetime.
    initAdIdTokenState();
  }
  if (isDelivered || !isLoading) for (const callback of loads[CALLBACKS].splice(0)) runCallback(callback);
}
