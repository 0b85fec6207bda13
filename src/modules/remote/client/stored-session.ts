import { removeCookie, setCookie } from '../../../base/storage/cookies';
import {
  getLocalExpiringStore,
  getLocalStorageKeys,
  getStoredText,
  getStoredValue,
  setStoredValue,
} from '../../../base/storage/stored-values';
import { makeClientNonce } from '../../../base/values/nonces';
import type { ChannelSession } from '../channel/divanix-channel';
import {
  claimSlot,
  getSessionText,
  leaveSessionToNextPage,
  removeSessionValues,
  SESSION_CHANNEL,
  SESSION_PAGE_VIDEO_ID,
  SESSION_PLAYERS,
  SESSION_SCREEN_ID,
  SESSION_VIDEO_ID,
  setSessionValue,
  storePlayers,
} from './session-slot';

export const ONE_DAY = 86_400;
export const ONE_YEAR = 31_536_000;

const DEVICE_ID = 'zv-remote-device-id';
const CONNECTED_DEVICES = 'zv-remote-connected-devices';
const COOKIE = 'remote_sid';

let deviceId = '';

/** Returns an id that none of the browser's other connected players has. */
export function getDeviceId(): string {
  return (deviceId ||= chooseDeviceId());
}

/** Chooses the id again right before connecting, because another player may have taken it since the page loaded. */
export function claimDeviceId(): string {
  deviceId = chooseDeviceId();
  listDeviceId();
  return deviceId;
}

function chooseDeviceId(): string {
  let base = getStoredText(DEVICE_ID);
  if (!base) {
    base = makeClientNonce();
    setStoredValue(DEVICE_ID, base, ONE_YEAR);
  }
  const taken = new Set(getConnectedDevices());
  let id = base;
  for (let i = 2; taken.has(id); i++) id = `${base}#${i}`;
  return id;
}

/** Returns the ids of this browser's players that are connected or about to connect. */
function getConnectedDevices(): string[] {
  const ids = getStoredValue(CONNECTED_DEVICES);
  return Array.isArray(ids) ? ids.map(String).sort() : [];
}

function listDeviceId(): void {
  setStoredValue(CONNECTED_DEVICES, [...new Set([...getConnectedDevices(), getDeviceId()])], ONE_DAY);
}

/** Stores the session, so that a later page of this tab can continue it. */
export function storeSession(session: ChannelSession, screenId: string): void {
  setSessionValue(SESSION_CHANNEL, session);
  setSessionValue(SESSION_SCREEN_ID, screenId);
  storePlayers();
  listDeviceId();
  refreshRemoteSidCookie();
}

/** Keeps the next connection from ending the session of the last one. */
export function forgetChannelSession(): void {
  removeSessionValues(SESSION_CHANNEL);
}

/** Ends the stored session. `keepsIds`: whether a later page may return to the screen. */
export function releaseSession(keepsIds = false): void {
  if (!keepsIds) removeSessionValues(SESSION_SCREEN_ID, SESSION_VIDEO_ID, SESSION_PAGE_VIDEO_ID, SESSION_PLAYERS);
  else if (getSessionScreenId()) leaveSessionToNextPage();
  refreshRemoteSidCookie();
  const others = getConnectedDevices().filter((id) => id !== getDeviceId());
  setStoredValue(CONNECTED_DEVICES, others, ONE_DAY);
}

export function getSessionScreenId(): string | null {
  return getSessionText(SESSION_SCREEN_ID);
}

/** Returns the last video that the session's screen has played. */
export function getSessionVideoId(): string | null {
  return getSessionText(SESSION_VIDEO_ID);
}

export function storeSessionVideoId(videoId: string): void {
  if (getSessionScreenId()) setSessionValue(SESSION_VIDEO_ID, videoId);
}

/** Returns the video with which the last page with this session was opened. A reload opens the page with it again. */
export function getSessionPageVideoId(): string | null {
  return getSessionText(SESSION_PAGE_VIDEO_ID);
}

export function storeSessionPageVideoId(videoId: string | undefined): void {
  if (getSessionScreenId()) setSessionValue(SESSION_PAGE_VIDEO_ID, videoId);
}

/** Returns the session of the player's last channel, so that the next one can resume it. */
export function getStoredChannelSession(): ChannelSession | null {
  return getStoredValue(SESSION_CHANNEL + claimSlot());
}

/** Sets a cookie that tells the service which remote controls of this browser are connected. */
export function refreshRemoteSidCookie(): void {
  const ids = getConnectedDevices();
  if (getSessionScreenId() && !ids.includes(getDeviceId())) ids.push(getDeviceId());
  try {
    if (ids.length) setCookie(COOKIE, compressIds(ids.sort()), -1);
    else removeCookie(COOKIE);
  } catch {
    // An id may contain characters that a cookie can't store. The service works without the cookie.
  }
}

/** Shortens ids that differ only at the end: "abc" and "abc#2" become "abc,#2". */
function compressIds([first, ...others]: string[]): string {
  const { length } = first.split('#')[0];
  return [first, ...others.map((id) => id.slice(length))].join(',');
}

/** Whether a developer of the service has chosen its staging server. */
export function isStagingServer(): boolean {
  try {
    return Boolean(JSON.parse(localStorage.getItem('zv-remote-use-staging-server') ?? 'null'));
  } catch {
    return false;
  }
}

/** Removes expired entries from storage. Browsers keep them until somebody reads them. */
export function purgeExpiredEntries(): void {
  const store = getLocalExpiringStore();
  for (const key of getLocalStorageKeys()) {
    try {
      const expiration = store?.getRecord(key)?.expiration;
      if (expiration && expiration < Date.now()) store?.remove(key);
    } catch {
      // Skips an entry that can't be read: it belongs to another script.
    }
  }
}
