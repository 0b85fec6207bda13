import type { PlatformSession } from './cast-platform';
import { ReceiverSession } from './receiver-session';

/** A session with a device on which the platform runs the service's app. */
export abstract class LaunchedSession extends ReceiverSession {
  protected platformSession: PlatformSession | null = null;
  protected abstract readonly texts: { death: string; stopFailure: string; stopWithoutSession?: string };

  /** Follows the platform's session. Ignores repeated reports of the same session. */
  override setCastSession(session: PlatformSession): void {
    if (session === this.platformSession) return;
    if (this.platformSession) {
      this.info('Replacing the platform session.');
      this.detach(this.platformSession);
    }
    this.platformSession = session;
    this.attach(session);
  }

  protected attach(session: PlatformSession): void {
    session.addUpdateListener(this.onUpdate);
  }

  protected detach(session: PlatformSession): void {
    session.removeUpdateListener(this.onUpdate);
  }

  private readonly onUpdate = (isAlive: boolean): void => {
    if (isAlive || this.isDisposed()) return;
    this.info(this.texts.death);
    this.cancelSearch();
    this.failSession();
  };

  /** Stops searching for the screen. */
  protected abstract cancelSearch(): void;

  override stop(): void {
    this.cancelSearch();
    const { stopFailure, stopWithoutSession } = this.texts;
    if (this.platformSession) {
      this.platformSession.stop(
        () => this.failSession(),
        () => this.failSession(stopFailure),
      );
    } else {
      this.failSession(stopWithoutSession);
    }
  }

  protected override releaseResources(): void {
    this.cancelSearch();
    if (this.platformSession) this.detach(this.platformSession);
    this.platformSession = null;
    super.releaseResources();
  }
}
