/**
 * The channel's name in each message between a widget in the host page and the player in its frame. Messages are JSON
 * texts, sent by `postMessage`.
 */
export const widgetChannelName = 'widget';
/** The id that the scripting interface gives the first widget of a page. */
export const firstWidgetId = 1;

/**
 * A message from the host page to the frame. The host page sends "listening" until the frame answers, and then calls of
 * player methods.
 */
export interface HostMessage {
  event: 'listening' | 'command';
  /** Only with "command": the player method and its arguments. */
  func?: string;
  args?: unknown[];
  id: number;
  channel: string;
}

/** A message from the frame to the host page. */
export interface FrameMessage {
  /**
   * Name of a delivery such as `initialDelivery`, "onReady", or the name of a player event that the host page has
   * requested.
   */
  event: string;
  /** The delivered values, or the event's value. Null if there is none. */
  info: unknown;
  /** Id of the widget to which the frame belongs. Undefined until the frame knows it. */
  id?: number | string;
  channel?: string;
}

/** Answer to "listening" if the frame has nothing new to deliver. */
export const connectedNotice = 'connected';
/** Delivers all values and the names of all methods, once to each listener. */
export const initialDelivery = 'initialDelivery';
/** Delivers the values that have changed. */
export const infoDelivery = 'infoDelivery';
/** Delivers the options of the player's modules. */
export const apiInfoDelivery = 'apiInfoDelivery';

/** The values of "onStateChange". */
export const PlayerState = { UNSTARTED: -1, ENDED: 0, PLAYING: 1, PAUSED: 2, BUFFERING: 3, CUED: 5 };

/** The quality that is reported while the video's formats aren't known, or if the video has none. */
export const unknownQuality = 'unknown';

/**
 * The player's values that the host page gets. `getValueKey` makes most keys from the names of the player's getters.
 */
export interface PlayerValues {
  /** Names of the player's public methods. */
  apiInterface?: string[];
  playerState?: number;
  currentTime?: number;
  duration?: number;
  playbackRate?: number;
  /** Whether the network may be too slow for the first quality. Only the phone app's page reads this. */
  isNetworkSlow?: boolean;
  /** When the values were read, in seconds of the frame's clock. */
  currentTimeLastUpdated_?: number;
  [key: string]: unknown;
}

/** The options of the player's modules: the modules' names under "namespaces", and an entry for each module. */
export interface ApiInfo {
  namespaces?: string[];
  [module: string]: unknown;
}

/**
 * Returns the key of a getter's value, such as "playerState" for "getPlayerState" or "muted" for "isMuted". Undefined
 * if the method isn't a getter.
 */
export function getValueKey(method: string): string | undefined {
  const name = /^(?:get|is)(.*)/.exec(method)?.[1];
  return name === undefined ? undefined : name.charAt(0).toLowerCase() + name.slice(1);
}

/** Whether the method replaces the video. */
export function isLoadMethod(method: string): boolean {
  return /^(cue|load)/.test(method) && method !== 'loadModule';
}

/**
 * Returns the message, or undefined if `data` isn't a JSON object: a window gets messages from all kinds of scripts.
 */
export function parseMessage<Message>(data: unknown): Partial<Message> | undefined {
  if (typeof data !== 'string') return undefined;
  try {
    const message = JSON.parse(data);
    return message !== null && typeof message === 'object' ? message : undefined;
  } catch {
    return undefined;
  }
}
