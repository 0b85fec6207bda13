/*
 * Passes calls on to a screen service object that it is given, and publishes that service's two
 * events as its own. It keeps no screens itself: the inherited array stays empty, so the base
 * class's methods that read the array are overridden here, and a new one would have to be as well.
 */
import type { ScreenCallback } from './local-screens';
import type { FailureCallback } from './pairing-server-api';
import type { RemoteScreen } from './remote-screen';
import { ScreenList } from './screen-list';
import type { SharedScreenService } from './screen-service';

/** Access to the page's screen service, which another script may have created. */
export class ScreenServiceProxy extends ScreenList {
  constructor(private readonly service: SharedScreenService) {
    super('ScreenServiceProxy');
    for (const event of ['screenChange', 'onlineScreenChange'] as const) {
      // The key identifies the listener when it is removed. Without that, the service, which may
      // outlive this object, would go on calling it.
      const key = service.$_s(event, () => this.publish(event));
      this.addDisposeCallback(() => service.$_ubk(key));
    }
  }

  start(): void {
    this.service.$_st();
  }

  /**
   * The default value lets callers use this like the base method, without an argument.
   */
  override getScreens(manualOnly = false): RemoteScreen[] {
    return this.service.$_gs(manualOnly);
  }

  getOnlineScreens(): RemoteScreen[] {
    return this.service.$_gos();
  }

  override contains(screen: RemoteScreen | null | undefined): boolean {
    return this.service.$_c(screen);
  }

  override get(key: string): RemoteScreen | undefined {
    return this.service.$_g(key);
  }

  add(screen: RemoteScreen, onDone?: ScreenCallback, onFailure?: FailureCallback): void {
    this.service.$_a(screen, onDone, onFailure);
  }

  remove(screen: RemoteScreen, onDone?: ScreenCallback, onFailure?: FailureCallback): void {
    this.service.$_r(screen, onDone, onFailure);
  }

  updateName(screen: RemoteScreen, name: string, onDone?: ScreenCallback, onFailure?: FailureCallback): void {
    this.service.$_un(screen, name, onDone, onFailure);
  }
}
