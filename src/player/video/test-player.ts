import { parseQueryString } from '../../base/net/query-strings';
import { Html5MediaElement } from '../../media/element/html5-element';
import { createTimeRanges } from '../../media/time-ranges';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { PlayerConfig } from '../../videodata/player-config';
import { sampleVideoInfo } from '../../videodata/sample-video-info';
import { VideoData } from '../../videodata/video-data';
import { PlayerVisibility } from '../state/player-visibility';
import { PlayerCsiTimer } from '../stats/latency-timer';
import { VideoPlayer } from './video-player';

/** A fake `<video>` element. Tests set its properties and raise its events. */
export class TestPage {
  readonly video = document.createElement('video');

  constructor() {
    this.set({ src: '', currentTime: 0, duration: Number.NaN, readyState: 0, networkState: 2, error: null });
    this.set({ paused: true, ended: false, seeking: false });
    this.set({ played: createTimeRanges([], []), buffered: createTimeRanges([], []) });
    this.set({ seekable: createTimeRanges([], []) });
    this.set({
      load: () => {},
      play: () => Promise.resolve(this.set({ paused: false })),
      pause: () => this.set({ paused: true }),
      removeAttribute: () => this.set({ src: '', readyState: 0 }),
    });
  }

  set(values: Record<string, unknown>): void {
    for (const key of Object.keys(values)) {
      Object.defineProperty(this.video, key, { value: values[key], writable: true, configurable: true });
    }
  }

  raise(type: string, values: Record<string, unknown> = {}): void {
    this.set(values);
    this.video.dispatchEvent(new Event(type));
  }

  /** Raises the events of an element that has loaded the metadata of a video of this length. */
  loadMetadata(duration = 62): void {
    const all = createTimeRanges([0], [duration]);
    this.raise('durationchange', { duration, readyState: 4, buffered: all, seekable: all });
    this.raise('loadedmetadata');
  }

  /** Moves the element's position, as playback does. */
  playOn(currentTime: number): void {
    this.raise('timeupdate', { currentTime, played: createTimeRanges([0], [currentTime]) });
  }
}

export interface TestPlayer {
  player: VideoPlayer;
  page: TestPage;
}

/** Creates a player whose adaptive sample video has played up to this second. */
export function makePlayingPlayer(seconds: number): TestPlayer {
  const made = makeTestPlayer('', { dash: '1' });
  made.player.playback.playVideo();
  made.page.loadMetadata();
  made.page.raise('playing');
  made.page.playOn(seconds);
  return made;
}

/** Creates a player whose sample video is a single file. `flags` are its experiments. */
export function makeTestPlayer(flags = '', args: PlayerArgs = {}): TestPlayer {
  const config = new PlayerConfig({ fflags: flags });
  const player = new VideoPlayer(1, {
    config,
    csiTimer: new PlayerCsiTimer(config),
    visibility: new PlayerVisibility(),
    sizeSource: {
      getPlayerSize: () => ({ width: 640, height: 360 }),
      isFullscreen: () => false,
      isWidescreen: () => false,
    },
    getVisibilityNumber: () => 0,
    raiseCueRangeEvent: () => {},
  });
  const page = new TestPage();
  player.attachMediaElement(new Html5MediaElement(page.video));
  player.setVideoData(new VideoData({ ...parseQueryString(sampleVideoInfo), dash: '0', ...args }), () => ({}));
  return { player, page };
}
