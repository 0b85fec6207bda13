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
}

export const sharedState = /* @__PURE__ */ adoptPageGlobal<SharedState>('zv.qrx.remote', () => ({}));

/** Whether a player in another frame of the tab is connected. All of them find its session in their storage. */
export function isOtherFrameConnected(frame: Window = window.top ?? window): boolean {
  const children = Array.from({ length: frame.length }, (_, i) => frame[i]);
  return hasConnection(frame) || children.some((child) => isOtherFrameConnected(child));
}

function hasConnection(frame: Window): boolean {
  try {
    const { zv } = frame as { zv?: { qrx?: { remote?: SharedState } } };
    return frame !== window && Boolean(zv?.qrx?.remote?.connection_);
  } catch {
    // Another site's.
    return false;
  }
}
