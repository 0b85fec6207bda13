/*
 * Feeds a real `PlaybackStatsContext` with made-up values and catches what goes out over the
 * network. The context's callbacks read the fields at call time, so a test can change a field
 * between two steps. Requests by `fetch`, beacon or image end up in one list, which `takeSent`
 * filters and empties.
 */
import { vi } from 'vitest';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { PlayerConfig } from '../../videodata/player-config';
import { VideoData } from '../../videodata/video-data';
import { PlaybackStatsContext, type PlaybackStatsOptions } from './stats-context';

export interface SentRequest {
  path: string;
  params: Record<string, string>;
  body: string;
}

/** A fake playback. Tests set its values, and read the requests that its statistics send. Needs fake timers. */
export class FakePlayback {
  time = 0;
  isRunning = false;
  options: PlaybackStatsOptions = { volume: 100, mos: 0 };
  stats = {
    bytesReceived: Number.NaN,
    elapsedSeconds: 0,
    bandwidth: Number.NaN,
    bandwidthInfo: '',
    videoReadahead: Number.NaN,
    audioReadahead: Number.NaN,
    liveLatency: Number.NaN,
  };
  frames: { droppedVideoFrames?: number; totalVideoFrames?: number } = {};
  readonly onConnectionIssue = vi.fn();
  readonly sent: SentRequest[] = [];
  readonly context: PlaybackStatsContext;

  constructor(videoArgs: PlayerArgs = {}, configArgs: PlayerArgs = {}) {
    // The caller's arguments come last, so they replace the defaults.
    const videoData = new VideoData({ video_id: 'v', length_seconds: '600', ...videoArgs });
    this.context = new PlaybackStatsContext(videoData, new PlayerConfig(configArgs), {
      getStatsOptions: () => this.options,
      getDuration: () => 600,
      getCurrentTime: () => this.time,
      toMediaTime: (time) => time as number,
      getStreamingStats: () => this.stats,
      getPlayerSize: () => ({ width: 640, height: 360 }),
      getAudioTrack: () => null,
      getPlaybackRate: () => 1,
      getFrameStats: () => this.frames,
      getVisibilityNumber: () => 0,
      onConnectionIssue: this.onConnectionIssue,
      onClockStarted: () => {},
    });
    this.captureRequests();
  }

  /** Advances the clock and, while the playback runs, also the media time. */
  pass(seconds: number): void {
    // Goes in steps of 100 ms, so that a timer finds the media time of its own moment and not that
    // of the end. Rounding to tenths keeps sums like 0.1 + 0.2 from drifting.
    for (let step = 0; step < seconds * 10; step++) {
      if (this.isRunning) this.time = Math.round(this.time * 10 + 1) / 10;
      vi.advanceTimersByTime(100);
    }
  }

  /** Returns the requests to this path since the last call. Requests to other paths are forgotten. */
  takeSent(path: string): SentRequest[] {
    const found = this.sent.filter((request) => request.path === path);
    this.sent.length = 0;
    return found;
  }

  /**
   * Replaces globals, not something of this object. A fake that is built later takes over, and
   * requests of an older playback then land in the newer one's list.
   */
  private captureRequests(): void {
    const capture = (address: string | URL, body?: unknown) => {
      // Resolves relative addresses against the page. The host isn't kept, so tests can tell
      // requests apart only by path, parameters and body.
      const url = new URL(address, location.href);
      const params = Object.fromEntries(url.searchParams);
      this.sent.push({ path: url.pathname, params, body: String(body ?? '') });
      return true;
    };
    // Passes on only the address, so a body given to `fetch` isn't recorded.
    vi.stubGlobal('fetch', async (url: string) => capture(url));
    vi.spyOn(navigator, 'sendBeacon').mockImplementation(capture);
    vi.stubGlobal(
      'Image',
      class {
        set src(url: string) {
          capture(url);
        }
      },
    );
  }
}
