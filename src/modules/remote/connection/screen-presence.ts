import { Disposable } from '../../../base/events/disposable';
import { OneShotTimer } from '../../../base/timing/timers';
import type { DivanixChannel } from '../channel/divanix-channel';

/** Knows whether the screen is there. Calls `giveUp` if the screen doesn't report that in time. */
export class ScreenPresence extends Disposable {
  /** Whether an earlier page was connected to the screen. */
  private isResumed = false;
  /** Whether a resumed screen wasn't there when the channel opened. */
  private isLate = false;
  /** Whether the channel has broken and will be opened again. */
  private isReconnecting = false;

  /** Runs until the screen first reports that it is there. */
  private readonly connectingTimer = this.makeTimer(() => this.giveUp('Connecting timeout'));
  /** Opens a failed channel again while the viewer's video waits for a resumed screen. */
  private readonly resumeTimer = this.makeTimer(() => this.channel.reconnectTimer.fireIfActive(), 1000);
  /** Runs after the channel was opened again, until the screen reports that it is still there. */
  private readonly waitingTimer = this.makeTimer(() => this.giveUp('Timing out waiting for a screen.'), 15_000);
  /** Runs while a screen with a video is gone. It may play on, and be back in a moment. */
  private readonly absenceTimer = this.makeTimer(() => this.giveUp('The screen is gone.'), 4000);

  constructor(
    private readonly channel: DivanixChannel,
    private readonly giveUp: (reason: string) => void,
  ) {
    super();
  }

  private makeTimer(callback: () => void, delay?: number): OneShotTimer {
    return this.registerDisposable(new OneShotTimer(callback, delay));
  }

  /** Starts to wait for the screen. A resumed one has less time, because the viewer's video waits for it. */
  startConnecting(isResumed: boolean): void {
    this.isResumed = isResumed;
    this.connectingTimer.start(isResumed ? 5000 : 20_000);
  }

  stopConnecting(): void {
    this.connectingTimer.stop();
  }

  isConnecting(): boolean {
    return this.connectingTimer.isActive();
  }

  /** Whether the viewer's video waits for this screen, to which an earlier page was connected. */
  isResuming(): boolean {
    return this.isResumed && this.isConnecting();
  }

  isAbsent(): boolean {
    return this.absenceTimer.isActive();
  }

  /** Called when the screen is there. Returns whether it has to be asked what it plays. */
  onPresent(): boolean {
    const wasAbsent = this.isAbsent() || this.isLate;
    this.isLate = false;
    for (const timer of [this.connectingTimer, this.waitingTimer, this.absenceTimer]) timer.stop();
    return wasAbsent;
  }

  /** Called when the screen isn't there yet, but may still join. */
  onLate(): void {
    this.isLate = this.isResumed;
  }

  startAbsence(): void {
    this.absenceTimer.start();
  }

  onChannelOpened(): void {
    if (this.isReconnecting) this.waitingTimer.start();
    this.isReconnecting = false;
  }

  /** Called when the channel has broken and will be opened again. */
  onChannelBroken(): void {
    this.isReconnecting = true;
    this.absenceTimer.stop();
    if (this.isResuming()) this.resumeTimer.start();
  }
}
