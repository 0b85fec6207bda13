import { unknownQuality } from './widget-messages';

/** The functions of the phone app that the page calls. */
export interface NativeBridge {
  onPlayerReady(duration: number): void;
  onPlayerStateChange(state: number, quality: string): void;
  onPlaybackQualityChange(quality: string, currentTime: number): void;
  onPlayerError(code: number): void;
}

export type AppCall = (app: NativeBridge) => void;

/** Makes the calls to the phone app. Some have to wait for others. */
export class AppCalls {
  private waiting: AppCall[] = [];
  private hasFailed = false;

  constructor(private readonly callApp: (call: AppCall) => void) {}

  now(...calls: AppCall[]): void {
    for (const call of calls) this.callApp(call);
  }

  first(...calls: AppCall[]): void {
    this.now(...calls, ...this.waiting.splice(0));
  }

  last(...calls: AppCall[]): void {
    this.now(...this.waiting.splice(0), ...calls);
  }

  later(...calls: AppCall[]): void {
    this.waiting.push(...calls);
  }

  drop(): void {
    this.waiting = [];
  }

  /** Tells the app the end of the measurement in place of the player. */
  end(): void {
    for (const state of [-1, 5]) this.callApp((app) => app.onPlayerStateChange(state, unknownQuality));
  }

  onError(): void {
    this.hasFailed = true;
  }

  /** After an error, the video begins again. Drops the calls that still wait, because they were made before the error. */
  onUnstarted(): void {
    if (this.hasFailed) this.drop();
  }
}
