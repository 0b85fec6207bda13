import { sendPing } from '../../../base/net/pings';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { getPlayerConfig } from '../../../player/modules/player-facade';

/** The style of the page on which creators edit their end screens. */
const EDITOR_STYLE = 'creator-endscreen-editor';

export function isEndscreenEditorStyle(api: PlayerModuleApi): boolean {
  return getPlayerConfig(api).playerStyle === EDITOR_STYLE;
}

/**
 * Sends pings about what the viewer saw and did, except on the page where creators edit end screens. `track` is called
 * for each ping, and returns a function that is called when the ping has ended.
 */
export function sendEndscreenPings(api: PlayerModuleApi, urls: readonly string[], track?: () => () => void): void {
  if (isEndscreenEditorStyle(api)) return;
  for (const url of expandPingMacros(api, urls)) sendPing(url, track?.());
}

/** Replaces names such as "[CPN]" by their values. The brackets may be encoded. Unknown names stay. */
function expandPingMacros(api: PlayerModuleApi, urls: readonly string[]): string[] {
  const nonce = api.getVideoData()?.clientPlaybackNonce ?? '';
  const values = new Map([
    ['CPN', nonce],
    ['AD_CPN', nonce],
    ['MT', api.getCurrentTime().toFixed(2)],
  ]);
  const fill = (macro: string, plainName?: string, encodedName?: string) => {
    const value = values.get(plainName ?? encodedName ?? '');
    return value ? escape(value) : macro;
  };
  return urls.map((url) => url.replace(/\[([A-Za-z_:]+)\]|%5B([A-Za-z_:]+)%5D/g, fill));
}
