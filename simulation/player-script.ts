import type { Html5MediaElement } from '../src/media/element/html5-element';
import type { setManifestReaders } from '../src/media/manifest/manifest-readers';
import type { readMpd, readPeriod } from '../src/media/manifest/mpd-parser';
import type { PlayerVisibility } from '../src/player/state/player-visibility';
import type { PlayerCsiTimer } from '../src/player/stats/latency-timer';
import type { VideoPlayer } from '../src/player/video/video-player';
import type { PlayerConfig } from '../src/videodata/player-config';
import type { VideoData } from '../src/videodata/video-data';

/** What the simulation uses of the player. */
export interface PlayerParts {
  Html5MediaElement: typeof Html5MediaElement;
  PlayerVisibility: typeof PlayerVisibility;
  PlayerCsiTimer: typeof PlayerCsiTimer;
  VideoPlayer: typeof VideoPlayer;
  PlayerConfig: typeof PlayerConfig;
  VideoData: typeof VideoData;
  setManifestReaders: typeof setManifestReaders;
  readMpd: typeof readMpd;
  readPeriod: typeof readPeriod;
}

/** The file of each part, below `src/`. */
export const partFiles: Record<keyof PlayerParts, string> = {
  Html5MediaElement: 'media/element/html5-element',
  PlayerVisibility: 'player/state/player-visibility',
  PlayerCsiTimer: 'player/stats/latency-timer',
  VideoPlayer: 'player/video/video-player',
  PlayerConfig: 'videodata/player-config',
  VideoData: 'videodata/video-data',
  setManifestReaders: 'media/manifest/manifest-readers',
  readMpd: 'media/manifest/mpd-parser',
  readPeriod: 'media/manifest/mpd-parser',
};

/** Gives the player's script the globals of another page. */
export type PlayerScript = (globals: Record<string, unknown>) => PlayerParts;

/**
 * Makes a function that lends the script's parts to one page after the other. The script runs only once, for the first
 * page: so V8 needn't optimize it for each visit anew.
 */
export function readPlayerScript(text: string): PlayerScript {
  let parts: PlayerParts;
  let readGlobals: (() => void) | undefined;
  /** The script knows only this window. */
  const window: Record<string, unknown> = {};
  return (globals) => {
    for (const [name, value] of Object.entries(globals)) window[name] = value === globals ? window : value;
    if (readGlobals) readGlobals();
    else {
      const names = Object.keys(globals).filter((name) => name !== 'globalThis');
      const read = `{ ${names.join(', ')} } = page`;
      const run = new Function('page', `let ${read};\n${text}\nreturn [player, () => { (${read}); }];`);
      [parts, readGlobals] = run(window);
    }
    return parts;
  };
}
