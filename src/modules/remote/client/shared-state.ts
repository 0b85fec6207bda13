import { adoptPageGlobal } from '../../../base/page/page-globals';
import type { ChannelParams } from '../channel/divanix-channel';
import type { DivanixConnection } from '../connection/divanix-connection';
import type { LaunchParams } from '../launch-params';
import type { SharedScreenService } from '../screens/screen-service';

/**
 * What all scripts of the page with a second-screen client share. The names are fixed: the other scripts may be of
 * another build.
 */
export interface SharedState {
  screenService_?: SharedScreenService;
  initialized_?: boolean;
  /** Other scripts wait here for the next change of the connection. */
  deferredProxies_?: ((connection: DivanixConnection | null) => void)[];
  channelParams_?: ChannelParams;
  /** Of the current connection; empty without one. */
  currentScreenId_?: string;
  /** For the next connection. */
  connectData_?: LaunchParams | null;
  connection_?: DivanixConnection | null;
  /** Where this page keeps its session in the storage that it shares with the tab's other players. */
  sessionSlot_?: string;
}

export const sharedState = /* @__PURE__ */ adoptPageGlobal<SharedState>('zv.qrx.remote', () => ({}));

/** The tab's other frames of the service. */
export function findOtherFrames(frame: Window = window.top ?? window): Window[] {
  const found = frame !== window && isReadable(frame) ? [frame] : [];
  for (let i = 0; i < frame.length; i++) found.push(...findOtherFrames(frame[i]));
  return found;
}

/** Frames of other sites keep everything to themselves. */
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
