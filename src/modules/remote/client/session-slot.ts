import {
  getRemoteSessionScreenId,
  getStoredText,
  getStoredValue,
  removeStoredValue,
  setStoredValue,
} from '../../../base/storage/stored-values';
import { findOtherFrames, getSharedStateOf, sharedState } from './shared-state';

/** Storage keys of a player's session, for later pages of the tab. */
export const SESSION_CHANNEL = 'zv-remote-session-browser-channel';
export const SESSION_SCREEN_ID = 'zv-remote-session-screen-id';
export const SESSION_VIDEO_ID = 'zv-remote-session-video-id';
/** Key for the video of the player's page, which may differ from the one on the screen. */
export const SESSION_PAGE_VIDEO_ID = 'zv-remote-session-page-video-id';
export const CAST_RECEIVER = 'zv-remote-cast-receiver';
/** Key for the addresses of the player's page and of the tab's other frames. */
export const SESSION_PLAYERS = 'zv-remote-session-players';

/**
 * Suffixes of the storage keys. The players in several frames of a tab share its storage, so each has its own suffix.
 * There are as many as there can be paired screens.
 */
const slots = ['', '#2', '#3', '#4', '#5'];

function findFreeSlots(): string[] {
  const taken = findOtherFrames().map((frame) => getSharedStateOf(frame)?.sessionSlot_);
  return slots.filter((slot) => !taken.includes(slot));
}

/**
 * Finds the session that this page continues. After a reload, each player continues its own. The session whose keys
 * have no suffix can also be continued by a player that wasn't in the tab when that session was stored.
 */
export function adoptSession(): void {
  const { href } = location;
  const getPlayers = (slot: string) => getStoredValue<string[]>(SESSION_PLAYERS + slot) ?? [];
  const isOwn = (slot: string) => getPlayers(slot)[0] === href;
  const isOpenToAll = (slot: string) => slot === '' && hasFirstSession() && !getPlayers(slot).includes(href);
  const free = findFreeSlots();
  sharedState.sessionSlot_ ??= free.find(isOwn) ?? free.find(isOpenToAll);
}

const hasFirstSession = () => Boolean(getRemoteSessionScreenId() ?? getStoredText(CAST_RECEIVER));

/** Returns the suffix for a player that connects. It stays the same as long as the player's page lives. */
export function claimSlot(): string {
  return (sharedState.sessionSlot_ ??= findFreeSlots()[0] ?? '');
}

/** Stores which players the tab has, so that after a reload no other player continues this session. */
export function storePlayers(formerOthers: readonly string[] = []): void {
  const others = findOtherFrames().map((frame) => frame.location.href);
  setSessionValue(SESSION_PLAYERS, [...new Set([location.href, ...others, ...formerOthers])]);
}

/** Prepares the session for the next page. Called when the page ends. */
export function leaveSessionToNextPage(): void {
  if (!hasFirstSession()) moveToFirstSlot();
  // Keeps the stored players, because browsers remove a page's frames one by one: the first ones are gone already.
  const [own, ...others] = getSessionValue<string[]>(SESSION_PLAYERS) ?? [];
  storePlayers(own === location.href ? others : []);
}

/**
 * Moves the session to the storage keys without a suffix. The player's core reads only these, to find out whether a
 * video has to wait for its screen.
 */
function moveToFirstSlot(): void {
  const keys = [
    SESSION_CHANNEL,
    SESSION_SCREEN_ID,
    SESSION_VIDEO_ID,
    SESSION_PAGE_VIDEO_ID,
    SESSION_PLAYERS,
    CAST_RECEIVER,
  ];
  const texts = keys.map(getSessionText);
  removeSessionValues(...keys);
  sharedState.sessionSlot_ = '';
  keys.forEach((key, i) => {
    if (texts[i] !== null) setSessionValue(key, texts[i]);
  });
}

export function getSessionValue<T>(key: string): T | null {
  const { sessionSlot_: slot } = sharedState;
  return slot === undefined ? null : getStoredValue<T>(key + slot);
}

export function getSessionText(key: string): string | null {
  const { sessionSlot_: slot } = sharedState;
  return slot === undefined ? null : getStoredText(key + slot);
}

export function setSessionValue(key: string, value: unknown): void {
  setStoredValue(key + claimSlot(), value);
}

export function removeSessionValues(...keys: string[]): void {
  const { sessionSlot_: slot } = sharedState;
  if (slot !== undefined) for (const key of keys) removeStoredValue(key + slot);
}
