/*
 * Gathers what the playback statistics say about the player at this moment. Module parameters come
 * first, so fullscreen and volume values overwrite any of the same name. Only embedded players
 * with the experiment on add visibility and size.
 */
import { getDevicePixelRatio } from '../../videodata/config-questions';
import type { PlaybackStatsOptions } from '../stats/stats-context';
import type { ApplicationContext } from './application-context';

export function getPlaybackStatsArgs(application: ApplicationContext): PlaybackStatsOptions {
  const { config, embedVisibility, modules, rootView, visibility, volume } = application;
  const { captions, ad } = modules.slots;
  const args: PlaybackStatsOptions = {
    ...captions?.getLoggingParams(),
    ...ad?.getStatsParams(),
    fs: visibility.isFullscreen(),
    volume: Math.round(volume.state.volume),
    mos: volume.state.muted ? 1 : 0,
  };
  if (!config.isEmbed || !config.experiments.isEnabled('html5_enable_embedded_player_visibility_signals')) return args;
  const ratio = embedVisibility?.lastRatio;
  // A ratio of 0 is sent, too; 0.456 becomes 0.46.
  if (typeof ratio === 'number') args.inview = Math.round(ratio * 100) / 100;
  const { width, height } = rootView.computePlayerSize();
  if (width > 0 && height > 0) {
    const pixelRatio = getDevicePixelRatio();
    const size = `${Math.round(height)}:${Math.round(width)}`;
    // A 640 by 360 player gives "360:640", or "360:640:2" at pixel ratio 2.
    args.size = pixelRatio > 1 ? `${size}:${pixelRatio}` : size;
  }
  return args;
}
