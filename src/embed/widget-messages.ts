/**
 * The exchange between a widget in the host page and the player in its frame. Every message is a JSON text, posted from
 * window to window.
 */
export const widgetChannelName = 'widget';
/** By which the scripting interface knows a page's first widget. */
export const firstWidgetId = 1;

/** Host to frame: "listening" until the frame answers, then calls of player methods. */
export interface HostMessage {
  event: 'listening' | 'command';
  /** With "command": the player method and its arguments. */
  func?: string;
  args?: unknown[];
  id: number;
  channel: string;
}

/** Frame to host. */
export interface FrameMessage {
  /** One of the deliveries, "onReady", or the name of a player event that the host listens to. */
  event: string;
  /** The delivered values, or the event's value; null when there is none. */
  info: unknown;
  /** Id of the widget that the frame belongs to, as soon as the frame knows it. */
  id?: number | string;
  channel?: string;
}

/** Somebody listens in the frame, and has nothing to deliver now. */
export const connectedNotice = 'connected';
/** All values and the list of methods, once per load of the frame. */
export const initialDelivery = 'initialDelivery';
/** Values that have changed. */
export const infoDelivery = 'infoDelivery';
/** Options of the player's modules. */
export const apiInfoDelivery = 'apiInfoDelivery';

/** Numbers of "onStateChange". */
export const PlayerState = { UNSTARTED: -1, ENDED: 0, PLAYING: 1, PAUSED: 2, BUFFERING: 3, CUED: 5 };

/** The quality of a video whose formats aren't known, if there are any at all. */
export const unknownQuality = 'unknown';

/** What the host knows of the player: most keys come from the names of the player's getters. */
export interface PlayerValues {
  /** Names of the player's public methods. */
  apiInterface?: string[];
  playerState?: number;
  currentTime?: number;
  duration?: number;
  playbackRate?: number;
  /** Only the app's page reads this. */
  isNetworkSlow?: boolean;
  /** The frame's clock in seconds when the values were taken. */
  currentTimeLastUpdated_?: number;
  [key: string]: unknown;
}

/** Module names under "namespaces", and one entry per module. */
export interface ApiInfo {
  namespaces?: string[];
  [module: string]: unknown;
}

/** "getPlayerState" delivers "playerState", "isMuted" delivers "muted"; undefined for methods that read nothing. */
export function getValueKey(method: string): string | undefined {
  const name = /^(?:get|is)(.*)/.exec(method)?.[1];
  return name === undefined ? undefined : name.charAt(0).toLowerCase() + name.slice(1);
}

/** These methods replace the video. */
export function isLoadMethod(method: string): boolean {
  return /^(cue|load)/.test(method) && method !== 'loadModule';
}

/** Windows receive messages from anybody: whatever isn't a JSON object gives undefined. */
export function parseMessage<Message>(data: unknown): Partial<Message> | undefined {
  if (typeof data !== 'string') return undefined;
  try {
    const message = JSON.parse(data);
    return message !== null && typeof message === 'object' ? message : undefined;
  } catch {
    return undefined;
  }
}
