import { adoptPageGlobal } from '../../../base/page/page-globals';
import type { ChannelParams } from '../channel/divanix-channel';
import type { DivanixConnection } from '../connection/divanix-connection';
import type { LaunchParams } from '../launch-params';
import type { SharedScreenService } from '../screens/screen-service';

/**
 * State that all scripts of the page with a second-screen client share. The names are fixed, because the scripts may be
 * from different builds.
 */
export interface SharedState {
  screenService_?: SharedScreenService;
  initialized_?: boolean;
  /** Callbacks of other scripts. The next change of the connection calls them once. */
  deferredProxies_?: ((connection: DivanixConnection | null) => void)[];
  channelParams_?: ChannelParams;
  /** Id of the connected screen; empty without a connection. */
  currentScreenId_?: string;
  /** What the next connection plays. */
  connectData_?: LaunchParams | null;
  connection_?: DivanixConnection | null;
  /** Suffix of the storage keys for this page's session. The tab's other players share its storage. */
  sessionSlot_?: string;
}

export const sharedState = /* @__PURE__ */ adoptPageGlobal<SharedState>('zv.qrx.remote', () => ({}));

/** Returns the tab's other frames that belong to the service. */
export function findOtherFrames(frame: Window = window.top ?? window): Window[] {
  const found = frame !== window && isReadable(frame) ? [frame] : [];
  for (let i = 0; i < frame.length; i++) found.push(...findOtherFrames(frame[i]));
  return found;
}

/** Returns false for a frame of another site, because browsers don't let the page read its address. */
function isReadable(frame: Window): boolean {
  try {
    return Boolean(frame.location.href);
  } catch {
    return false;
  }
}

export function getSharedStateOf(frame: Window): SharedState | undefined {
  return (frame as { zv?: { qrx?: { remote?: SharedState } } }).zv?.qrx?.remote;
}
