/** The app is told a video's first quality up to this many milliseconds late. */
const PATIENCE = 3000;

/**
 * Decides when the app is told the first quality of a video. If the network is slow or its speed isn't known yet, the
 * player may still replace that quality by a lower one. The app then only gets the latest, once that is sure to show.
 */
export class FirstQuality<Call> {
  /** Whether the player may still replace the quality. Undefined until the video has one. */
  isOpen: boolean | undefined;
  /** Reports the player's latest quality to the app. */
  private call: Call | undefined;
  private timer: number | undefined;

  constructor(private readonly tellApp: (call: Call) => void) {}

  /** Called when the video has a quality, and each time that this changes. */
  judge(isNetworkSlow: boolean): void {
    if (this.isOpen === false) return;
    if (this.isOpen === undefined) this.timer = window.setTimeout(() => this.settle(), PATIENCE);
    // The quality that is held back is told once the caller is done: it may bring a newer one.
    if (this.isOpen && !isNetworkSlow) Promise.resolve().then(() => this.settle());
    else this.isOpen = isNetworkSlow;
  }

  /** Tells the app a quality, at once or when it is settled. */
  tell(call: Call): void {
    this.call = call;
    if (!this.isOpen) this.tellApp(call);
  }

  settle(): void {
    if (!this.isOpen) return;
    this.isOpen = false;
    if (this.call) this.tellApp(this.call);
  }

  /** Forgets a quality that never shows. */
  drop(): void {
    this.call = undefined;
  }

  /** Begins anew, because the video was stopped or replaced. */
  reset(): void {
    clearTimeout(this.timer);
    this.isOpen = undefined;
    this.drop();
  }
}
