import {
  getRemoteSessionScreenId,
  getStoredText,
  getStoredValue,
  removeStoredValue,
  setStoredValue,
} from '../../../base/storage/stored-values';
import { findOtherFrames, getSharedStateOf, sharedState } from './shared-state';

/** What a later page of the tab finds of a player's session. */
export const SESSION_CHANNEL = 'zv-remote-session-browser-channel';
export const SESSION_SCREEN_ID = 'zv-remote-session-screen-id';
export const SESSION_VIDEO_ID = 'zv-remote-session-video-id';
export const CAST_RECEIVER = 'zv-remote-cast-receiver';
/** Addresses of the player's page and of those that stood beside it when it ended. */
export const SESSION_PLAYERS = 'zv-remote-session-players';

/**
 * A tab's players may be in several frames, which share its storage. The keys of the first one's session stand as they
 * are, those of each further one end in a number. One for each screen that a browser can be paired with.
 */
const slots = ['', '#2', '#3', '#4', '#5'];

function findFreeSlots(): string[] {
  const taken = findOtherFrames().map((frame) => getSharedStateOf(frame)?.sessionSlot_);
  return slots.filter((slot) => !taken.includes(slot));
}

/**
 * Finds the session with which this page goes on. After a reload each player goes back to its own; on a page that the
 * tab hasn't shown with that session, any player may go on with the first.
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

/** For a player that connects. It keeps its slot for as long as its page lives. */
export function claimSlot(): string {
  return (sharedState.sessionSlot_ ??= findFreeSlots()[0] ?? '');
}

/** When the page ends. */
export function leaveSessionToNextPage(): void {
  if (!hasFirstSession()) moveToFirstSlot();
  setSessionValue(SESSION_PLAYERS, [location.href, ...findOtherFrames().map((frame) => frame.location.href)]);
}

/** The player's core looks only there whether a video has to wait for its screen. */
function moveToFirstSlot(): void {
  const keys = [SESSION_CHANNEL, SESSION_SCREEN_ID, SESSION_VIDEO_ID, CAST_RECEIVER];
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
