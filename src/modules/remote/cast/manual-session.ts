import { OneShotTimer } from '../../../base/timing/timers';
import type { ScreenService } from '../screens/screen-service';
import type { CastReceiver } from './cast-platform';
import { ReceiverSession } from './receiver-session';

const START_DELAY = 150;

/** A session with a paired screen that the page has added to the platform's list of devices. */
export class ManualSession extends ReceiverSession {
  private readonly startTimer = this.registerDisposable(new OneShotTimer(() => this.launchWithParams(), START_DELAY));

  constructor(screenService: ScreenService, receiver: CastReceiver) {
    super(screenService, receiver, 'ManualSession');
    this.startTimer.start();
  }

  launchWithParams(): void {
    this.startTimer.stop();
    const screen = this.screenService.getScreens().find((known) => known.matches(this.receiver.label));
    if (screen) this.setSessionScreen(screen);
    else this.failSession('No such screen');
  }

  stop(): void {
    this.failSession();
  }
}
