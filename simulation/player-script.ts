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

/** Runs the player's scripts in a page with these globals. */
export type PlayerScript = (globals: Record<string, unknown>) => PlayerParts;

/** Makes a function that runs the script. Its globals are arguments, so that they can be simulated ones. */
export function readPlayerScript(text: string): PlayerScript {
  let names: string[] | undefined;
  let run: (...values: unknown[]) => PlayerParts;
  return (globals) => {
    names ??= Object.keys(globals).filter((name) => name !== 'globalThis');
    run ??= new Function(...names, `${text}\nreturn player;`) as typeof run;
    return run(...names.map((name) => globals[name]));
  };
}
