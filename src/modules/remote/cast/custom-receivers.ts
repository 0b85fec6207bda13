import type { RemoteScreen } from '../screens/remote-screen';
import type { ScreenService } from '../screens/screen-service';
import { type CastReceiver, getCastPlatform, type OnCastError } from './cast-platform';

/** The page's own entries in the platform's list of devices: all paired screens that are switched on. */
export class CustomReceivers {
  private receivers: CastReceiver[] = [];

  constructor(private readonly screenService: ScreenService) {}

  isEmpty(): boolean {
    return !this.receivers.length;
  }

  /** Updates the page's entries in the platform's list. `current`: the device in use, whose entry always stays. */
  update(current: CastReceiver | undefined, onError: OnCastError): void {
    const screens = this.screenService.getOnlineScreens();
    const receivers = screens.map((screen) => this.find(screen) ?? makeReceiver(getLabel(screen), screen.name));
    screens.forEach((screen, i) => {
      receivers[i].label = getLabel(screen);
      receivers[i].friendlyName = screen.name;
    });
    if (current && !screens.some((screen) => screen.matches(current.label))) {
      const isCustom = current.receiverType === getCastPlatform()?.ReceiverType.CUSTOM;
      receivers.push(isCustom ? current : makeReceiver(current.label, current.friendlyName));
    }
    this.set(receivers, onError);
  }

  findOrAdd(screen: RemoteScreen, onError: OnCastError): CastReceiver {
    const known = this.find(screen);
    if (known) return known;
    const receiver = makeReceiver(getLabel(screen), screen.name);
    this.set([...this.receivers, receiver], onError);
    return receiver;
  }

  private find(screen: RemoteScreen): CastReceiver | undefined {
    return this.receivers.find(({ label }) => screen.matches(label));
  }

  private set(receivers: CastReceiver[], onError: OnCastError): void {
    this.receivers = receivers;
    getCastPlatform()?.setCustomReceivers(receivers, () => {}, onError);
  }
}

function getLabel({ uuid, id }: RemoteScreen): string {
  return uuid || id;
}

function makeReceiver(label: string, name: string): CastReceiver {
  const platform = getCastPlatform()!;
  const receiver = new platform.Receiver(label, name);
  receiver.receiverType = platform.ReceiverType.CUSTOM;
  return receiver;
}
