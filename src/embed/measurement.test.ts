/*
 * Checks which calls reach the app, and in what order, when a video's events arrive in various
 * courses. Each test writes its course as a string of acts, which `Visit` runs on a real
 * `Measurement` with a fake player. What the app is told is noted as text and compared as one
 * string, so a missing, extra or misplaced call fails the test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { HostPlayer } from './app-player';
import { Measurement } from './measurement';

afterEach(() => vi.useRealTimers());

class Visit {
  heard: string[] = [];
  isNetworkSlow = false;
  private duration = 0;
  private quality = 'unknown';
  private readonly player = {
    getDuration: () => this.duration,
    getPlaybackQuality: () => this.quality,
    // Lower than any duration used here, so `Measurement` never takes the video for a live one,
    // whose duration it would report as 0.
    getCurrentTime: () => -1,
  } as HostPlayer;
  private readonly measurement = new Measurement((call) =>
    call({
      onPlayerReady: (duration) => this.hear(`ready ${duration}`),
      onPlayerStateChange: (state, quality) => this.hear(`${state} ${quality}`),
      onPlaybackQualityChange: (quality) => this.hear(quality),
      onPlayerError: (code) => this.hear(`error ${code}`),
    }),
  );
  private readonly acts: Record<string, (value: string) => void> = {
    lasts: (value) => {
      this.duration = Number(value);
    },
    quality: (value) => {
      // Comes first, because `Measurement` asks the player for its quality while it handles the
      // change.
      this.quality = value;
      this.measurement.onQualityChange(this.player, value, this.isNetworkSlow);
    },
    state: (value) => this.measurement.onStateChange(this.player, Number(value), this.isNetworkSlow),
    error: (value) => this.measurement.onError(Number(value)),
    silence: () => this.measurement.onSilentPlayer(),
    stop: () => this.measurement.stop(),
  };

  /** `impatience` is what makes the app stop the video as soon as it hears it. */
  constructor(private readonly impatience?: string) {}

  /** Runs acts such as "state 3, stop". Returns what the app has heard. */
  run(course: string): string {
    for (const act of course.split(', ')) {
      // For acts without an argument, such as "stop", `value` is undefined.
      const [name, value] = act.split(' ');
      this.acts[name](value);
    }
    return this.heard.join(', ');
  }

  private hear(call: string): void {
    this.heard.push(call);
    // Stops from within the app's call, so `Measurement` must already have its next state by then.
    // In "ready 60", that is `ready`, which the stop turns into `stopped`.
    if (call === this.impatience) this.measurement.stop();
  }
}

/**
 * The two states that `Measurement` makes up itself when the player is silent.
 */
const end = '-1 unknown, 5 unknown';

test.each([
  {
    what: 'states wait until the video is ready, errors do not',
    course: 'state 3, error 2, lasts 60, quality hd720, state 1',
    heard: 'error 2, ready 60, 3 hd720, hd720, 1 hd720',
  },
  {
    what: 'after an error, the app hears only the states of the next try',
    course: 'state 3, state 2, error 5, state -1, state 3, lasts 60, quality hd720',
    heard: 'error 5, ready 60, -1 hd720, 3 hd720, hd720',
  },
  {
    what: 'the app hears that the player has stopped only if it has stopped the video itself',
    course: 'lasts 60, quality hd720, state 5, stop, state 5',
    heard: 'ready 60, hd720, 5 hd720',
  },
  {
    what: 'the app hears of the end even if the video was never ready',
    course: 'state 3, stop, state -1, state 5',
    heard: end,
  },
  {
    what: 'if a silent player reports the same error after all, the app is not told twice',
    course: 'silence, error 5, error 5, error 150',
    heard: 'error 5, error 5, error 150',
  },
  {
    what: 'if the app stops a silent player, it hears the end at once, and nothing more until the next start',
    course: 'silence, stop, stop, state 3, error 2, state -1, state 5, lasts 60, quality hd720',
    heard: `error 5, ${end}, ready 60, hd720`,
  },
  {
    what: 'if a stopped player stays silent, the app hears an error and the end',
    course: 'stop, silence',
    heard: `error 5, ${end}`,
  },
])('$what', ({ course, heard }) => {
  expect(new Visit().run(course)).toBe(heard);
});

// With "error 5", the stop comes between the error and the "silence" step: the state is then
// `stopping`, for which silence brings the end.
test.each([
  { call: 'error 5', course: 'silence', heard: `error 5, ${end}` },
  {
    call: 'ready 60',
    course: 'lasts 60, quality hd720, state -1, state 5',
    heard: 'ready 60, hd720, -1 hd720, 5 hd720',
  },
])('an app that stops the video when it hears "$call" is told the end once', ({ call, course, heard }) => {
  expect(new Visit(call).run(course)).toBe(heard);
});

test('on a slow network, the first quality is told three seconds late at most', () => {
  // Must precede the course, whose first quality starts the timer.
  vi.useFakeTimers();
  const visit = new Visit();
  visit.isNetworkSlow = true;
  expect(visit.run('lasts 60, quality hd1080, state 3')).toBe('ready 60, 3 unknown');
  // As long as `PATIENCE` in `FirstQuality`. Until then, state 3 is told with an unknown quality,
  // because hd1080 may still be replaced.
  vi.advanceTimersByTime(3000);
  expect(visit.heard.at(-1)).toBe('hd1080');
});
