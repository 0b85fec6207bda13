import type { MediaElement } from '../../media/element/media-element';
import { getGpuRendererName } from '../state/playback-error';
import type { ApplicationContext } from './application-context';
import { getPlaybackQuality } from './playback-quality';

type DebugInfo = Record<string, unknown>;

/** Facts about the viewer. They are removed from the text, because viewers post it in public. */
const PRIVATE_KEYS = ['uga', 'q'];

/** Returns the player's technical data as JSON, for bug reports. */
export function buildDebugText(application: ApplicationContext, detailed = false): string {
  const { elements, modules, players } = application;
  const { mainPlayer, presentingPlayer } = players;
  const info = mainPlayer.diagnostics.getPlayerDebugInfo(detailed);
  if (presentingPlayer && presentingPlayer !== mainPlayer) {
    mergeWithPrefix(info, presentingPlayer.diagnostics.getPlayerDebugInfo(detailed), 'ad_');
  }
  if (detailed) {
    if (elements.mediaElement) Object.assign(info, describePlacement(elements.mediaElement));
    const gpu = getGpuRendererName();
    if (gpu) info.gpu = gpu;
  }
  info.cgr = true;
  info.debug_playbackQuality = getPlaybackQuality(mainPlayer);
  info.debug_date = new Date().toString();
  for (const key of PRIVATE_KEYS) {
    delete info[key];
    delete info[`ad_${key}`];
  }
  if (modules.slots.vesko) mergeWithPrefix(info, modules.slots.vesko.getDebugInfo(), 'vesko_');
  return JSON.stringify(info, null, 2);
}

/** Returns properties of the element that can explain why a playing video isn't visible. */
function describePlacement(element: MediaElement): DebugInfo {
  const { width, height } = element.getElementSize();
  const info: DebugInfo = { op: element.getStyle('opacity'), dis: element.getStyle('display') };
  if (width * height === 0) info['0sz'] = true;
  if (element.getElementPosition().y + height <= 0) info.yof = true;
  return info;
}

function mergeWithPrefix(target: DebugInfo, source: DebugInfo, prefix: string): void {
  for (const key of Object.keys(source)) target[prefix + key] = source[key];
}
