import { removeCookie, setCookie } from '../../../base/storage/cookies';
import {
  getLocalExpiringStore,
  getLocalStorageKeys,
  getRemoteSessionScreenId,
  getStoredText,
  getStoredValue,
  removeStoredValue,
  setStoredValue,
} from '../../../base/storage/stored-values';
import { makeClientNonce } from '../../../base/values/nonces';
import type { ChannelSession } from '../channel/divanix-channel';

export const ONE_DAY = 86_400;
export const ONE_YEAR = 31_536_000;

const DEVICE_ID = 'zv-remote-device-id';
const CONNECTED_DEVICES = 'zv-remote-connected-devices';
const SESSION_CHANNEL = 'zv-remote-session-browser-channel';
const SESSION_SCREEN_ID = 'zv-remote-session-screen-id';
export const SESSION_VIDEO_ID = 'zv-remote-session-video-id';
const COOKIE = 'remote_sid';

let deviceId = '';
/** Screen of the session that this page has opened. The tab's other frames write to the same storage. */
let ownScreenId = '';

/** Tells this tab apart from the browser's other tabs that are connected. */
export function getDeviceId(): string {
  return (deviceId ||= chooseDeviceId());
}

function chooseDeviceId(): string {
  let base = getStoredText(DEVICE_ID);
  if (!base) {
    base = makeClientNonce();
    setStoredValue(DEVICE_ID, base, ONE_YEAR);
  }
  const taken = getConnectedDevices();
  let id = base;
  for (let i = 2; taken.includes(id); i++) id = `${base}#${i}`;
  return id;
}

/** Ids of this browser's tabs that hold an open session. */
function getConnectedDevices(): string[] {
  const ids = getStoredValue(CONNECTED_DEVICES);
  return Array.isArray(ids) ? ids.map(String).sort() : [];
}

/** Lets a later page of this tab go on with the session. */
export function storeSession(session: ChannelSession, screenId: string): void {
  ownScreenId = screenId;
  setStoredValue(SESSION_CHANNEL, session);
  setStoredValue(SESSION_SCREEN_ID, screenId);
  setStoredValue(CONNECTED_DEVICES, [...new Set([...getConnectedDevices(), getDeviceId()])], ONE_DAY);
  refreshRemoteSidCookie();
}

/** With `keepsIds` a later page may still come back to the screen. */
export function releaseSession(keepsIds = false): void {
  if (!keepsIds) {
    ownScreenId = '';
    removeStoredValue(SESSION_SCREEN_ID);
    removeStoredValue(SESSION_VIDEO_ID);
  }
  refreshRemoteSidCookie();
  const others = getConnectedDevices().filter((id) => id !== getDeviceId());
  setStoredValue(CONNECTED_DEVICES, others, ONE_DAY);
}

/** Whether the tab's session is this page's, not that of another player beside it. */
export function isOwnSession(): boolean {
  return ownScreenId !== '' && getRemoteSessionScreenId() === ownScreenId;
}

export function getStoredChannelSession(): ChannelSession | null {
  return getStoredValue(SESSION_CHANNEL);
}

/** Tells the service which remote controls of this browser are connected. */
export function refreshRemoteSidCookie(): void {
  const ids = getConnectedDevices();
  if (getRemoteSessionScreenId() && !ids.includes(getDeviceId())) ids.push(getDeviceId());
  try {
    if (ids.length) setCookie(COOKIE, compressIds(ids.sort()), -1);
    else removeCookie(COOKIE);
  } catch {
    // An id that no cookie can hold: the service does without.
  }
}

/** Ids of one browser differ only in their ends: "abc", "abc#2" become "abc,#2". */
function compressIds([first, ...others]: string[]): string {
  const { length } = first.split('#')[0];
  return [first, ...others.map((id) => id.slice(length))].join(',');
}

/** A setting for the service's own developers. */
export function isStagingServer(): boolean {
  try {
    return Boolean(JSON.parse(localStorage.getItem('zv-remote-use-staging-server') ?? 'null'));
  } catch {
    return false;
  }
}

/** Nobody else does it: expired entries stay in the browser until somebody asks for them. */
export function purgeExpiredEntries(): void {
  const store = getLocalExpiringStore();
  for (const key of getLocalStorageKeys()) {
    try {
      const expiration = store?.getRecord(key)?.expiration;
      if (expiration && expiration < Date.now()) store?.remove(key);
    } catch {
      // Another script's entry.
    }
  }
}
