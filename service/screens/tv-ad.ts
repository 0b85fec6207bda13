import type { Report } from './tv-player';

enum AdState {
  Ended = 0,
  Playing = 1,
  Paused = 2,
}

const AD_MS = 6000;

/** The ad that some TVs play before each video. */
export class TvAd {
  private state = AdState.Ended;
  /** How much of the ad had played at `startTime`, in milliseconds. */
  private played = 0;
  private startTime = 0;
  private timer: NodeJS.Timeout | undefined;
  private onEnd = () => {};

  constructor(private readonly report: Report) {}

  get isShown(): boolean {
    return this.state !== AdState.Ended;
  }

  show(onEnd: () => void): void {
    this.onEnd = onEnd;
    this.played = 0;
    this.play();
  }

  /** Called when the TV leaves the video. Reports nothing. */
  stop(): void {
    clearTimeout(this.timer);
    this.state = AdState.Ended;
  }

  /** Returns whether the command was for the ad. Viewers can pause an ad, but not seek in it. */
  handle(command: string): boolean {
    if (!this.isShown) return false;
    if (command === 'play' && this.state === AdState.Paused) this.play();
    if (command === 'pause' && this.state === AdState.Playing) this.pause();
    return ['play', 'pause', 'seekTo'].includes(command);
  }

  /** Reports the ad's state, if there is an ad. */
  tell(report = this.report): void {
    const played = this.played + (this.state === AdState.Playing ? Date.now() - this.startTime : 0);
    if (this.isShown) report('onAdStateChange', { adState: String(this.state), currentTime: String(played / 1000) });
  }

  private play(): void {
    this.state = AdState.Playing;
    this.startTime = Date.now();
    this.timer = setTimeout(() => this.end(), AD_MS - this.played).unref();
    this.tell();
  }

  private pause(): void {
    clearTimeout(this.timer);
    this.played += Date.now() - this.startTime;
    this.state = AdState.Paused;
    this.tell();
  }

  private end(): void {
    this.state = AdState.Ended;
    this.report('onAdStateChange', { adState: String(AdState.Ended), currentTime: String(AD_MS / 1000) });
    this.onEnd();
  }
}
