import { Event, EventDispatcher } from '../../../base/events/event-dispatcher';
import { toolkitHost } from '../../../base/page/ad-server-settings';
import { pageWindow } from '../../../base/page/page-globals';
import { serviceProtocol } from '../../../base/page/service-settings';
import { OneShotTimer } from '../../../base/timing/timers';
import { makeHexNonce } from '../../../base/values/nonces';
import { FlashMovieComponent } from './flash-movie-component';

const loaderMovieUrl = `${serviceProtocol}://${toolkitHost}/flash/sdkloader/flashinhtml.swf`;

/** Methods that can be called before the creative has loaded. */
const earlyMethods = ['handshakeVersion', 'initAd'];

/** An event of the ad that runs in the Flash movie. */
export class VpaidEvent extends Event {
  constructor(
    readonly eventName: string,
    readonly data?: unknown,
  ) {
    super('vpaidEventType');
  }
}

/** Runs an ad inside a Flash movie of the toolkit, which passes on calls and events. */
export class FlashVpaidLoader extends EventDispatcher {
  private movie: FlashMovieComponent | undefined;
  private isLoaded = false;
  private readonly loadTimer = this.registerDisposable(new OneShotTimer(() => this.dispatchEvent('loadError')));
  /** Name of a global function, because the movie can call functions only by name. */
  private readonly callbackName = `vpaid_${makeHexNonce()}`;

  constructor(private readonly container: HTMLElement) {
    super();
  }

  load(creativeUrl: string, width: number, height: number, timeout: number): void {
    pageWindow[this.callbackName] = (eventName: string, data?: unknown) => this.relayEvent(eventName, data);
    this.movie = new FlashMovieComponent(loaderMovieUrl);
    this.movie.scriptAccess = 'always';
    this.movie.windowMode = 'transparent';
    this.movie.flashVars.set('vpaid', creativeUrl).set('vpaidEventHandler', this.callbackName);
    this.movie.setSize(width, height).render(this.container);
    this.loadTimer.start(timeout);
  }

  setSize(width: number, height: number): void {
    this.movie?.setSize(width, height);
  }

  private relayEvent(eventName: string, data: unknown): void {
    if (eventName === 'AdLoaded') {
      this.loadTimer.stop();
      this.isLoaded = true;
    }
    this.dispatchEvent(new VpaidEvent(eventName, data ?? undefined));
  }

  /** Calls a method of the ad, and returns its result. Returns undefined if the call fails. */
  call(methodName: string, ...args: unknown[]): unknown {
    const element = this.movie?.getFlashObjectElement();
    const method = element?.[methodName];
    if (typeof method !== 'function' || !(this.isLoaded || earlyMethods.includes(methodName))) return undefined;
    try {
      return method.apply(element, args);
    } catch {
      return undefined;
    }
  }

  protected override releaseResources(): void {
    this.movie?.dispose();
    this.movie = undefined;
    delete pageWindow[this.callbackName];
    super.releaseResources();
  }
}
