import { EventPublisher } from '../../../base/events/event-publisher';
import { writeDebugLog } from '../client/debug-log';
import type { RemoteScreen } from './remote-screen';

export type ScreenListEvents = {
  screenChange: [];
  onlineScreenChange: [];
};

/** Base class of objects that have a list of screens. */
export class ScreenList extends EventPublisher<ScreenListEvents> {
  protected screens: RemoteScreen[] = [];

  constructor(private readonly logChannel: string) {
    super();
  }

  getScreens(): RemoteScreen[] {
    return this.screens;
  }

  contains(screen: RemoteScreen | null | undefined): boolean {
    return !!screen && this.screens.some(({ id }) => id === screen.id);
  }

  /** Returns the screen with this key: its id, or that of its device in the local network. */
  get(key: string): RemoteScreen | undefined {
    return this.screens.find((screen) => screen.matches(key));
  }

  protected info(text: string): void {
    writeDebugLog(this.logChannel, text);
  }
}
