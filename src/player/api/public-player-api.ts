import { logWarning } from '../../base/logging/error-log';
import { logGenericEvent } from '../../base/logging/event-log';
import { getPageGlobal, pageWindow } from '../../base/page/page-globals';
import { trustedOriginPattern } from '../../base/page/service-settings';
import type { PlayerEvent, PlayerEventMap } from '../app/player-event-map';
import { externalNames, internalNames } from './api-method-names';
import { PublicApiMethods } from './public-api-methods';

// biome-ignore lint/suspicious/noExplicitAny: other windows call the methods by name with whatever they like.
export type ApiMethod = (...args: any[]) => unknown;
/** A function, or the name of a global function of the page, such as "player.onReady". */
export type ApiListener = ApiMethod | string;

/** The API's methods by name. Each is bound to the API object, so that pages can also call it as a plain function. */
type MethodTables = Readonly<Record<'external' | 'internal' | 'all', Map<string, ApiMethod>>>;

/** The API object for host pages and other windows, which call its methods by name and listen to events. */
export class PublicPlayerApi extends PublicApiMethods {
  private methodTables: MethodTables | undefined;
  private readonly loggedNames = new Set<string>();
  private exposingElement: Record<string, unknown> | null = null;
  private plainObject: Record<string, ApiMethod> | null = null;
  /**
   * A host page can name a global function as its listener. By this name, the map contains the function that is
   * subscribed in its place.
   */
  private readonly namedListeners = new Map<string, ApiMethod>();
  /**
   * Listeners that were added through `getPlayerApiObject` get other arguments. By event and listener, the map contains
   * the function that is subscribed in their place.
   */
  private readonly plainListeners = new Map<string, Map<ApiListener, ApiMethod>>();

  /**
   * The methods by name. This table is created on first use, because the player's own parts never call methods by name.
   */
  private get methods(): MethodTables {
    if (!this.methodTables) {
      this.methodTables = { external: new Map(), internal: new Map(), all: new Map() };
      this.registerMethods();
    }
    return this.methodTables;
  }

  protected registerMethods(): void {
    for (const name of externalNames) this.registerExternalMethod(name, this[name]);
    for (const name of internalNames) this.registerInternalMethod(name, this[name]);
  }

  private registerExternalMethod(name: string, method: ApiMethod): void {
    this.register(this.methods.external, name, method);
  }

  protected registerInternalMethod(name: string, method: ApiMethod): void {
    this.register(this.methods.internal, name, method);
  }

  private register(table: Map<string, ApiMethod>, name: string, method: ApiMethod): void {
    const entry = method.bind(this);
    table.set(name, entry);
    this.methods.all.set(name, entry);
  }

  getApiInterface(): string[] {
    return Array.from(this.methods.external.keys());
  }

  getInternalApiInterface(): string[] {
    return Array.from(this.methods.all.keys());
  }

  /** Adds the methods to the player's element, on which pages call them. */
  exposeOnElement(element: HTMLElement): void {
    const properties = element as unknown as Record<string, unknown>;
    this.exposingElement = properties;
    this.methods.all.forEach((method, name) => {
      properties[name] = method;
    });
  }

  /**
   * Calls the method for another window, and returns the result. Throws if the method isn't open to windows of this
   * origin.
   */
  handleExternalCall(name: string, args: unknown[], origin?: string | null): unknown {
    const openMethod = this.methods.external.get(name);
    const method = openMethod ?? this.methods.internal.get(name);
    if (method && !openMethod && !(origin && trustedOriginPattern.test(origin))) {
      throw new Error(`API call from an untrusted origin: "${origin ?? null}"`);
    }
    this.logApiCall(name, origin);
    if (!method) throw new Error(`Unknown API method: "${name}".`);
    this.warnOfScriptUrls(name, args);
    return method(...args);
  }

  /** Logs that a page called this method, but only the first time. */
  private logApiCall(methodName: string, origin?: string | null): void {
    const { apiLoggingSampled, loaderUrl, playerStyle } = this.application.config;
    if (!apiLoggingSampled || this.loggedNames.has(methodName)) return;
    this.loggedNames.add(methodName);
    this.logToGel('webPlayerApiCalled', {
      callerUrl: loaderUrl,
      methodName,
      ...(origin && { origin }),
      ...(playerStyle && { playerStyle }),
    });
  }

  private warnOfScriptUrls(name: string, args: unknown[]): void {
    if (this.application.config.experiments.isEnabled('player_injection_reporting_killswitch')) return;
    const texts = args.map(String);
    if (!texts.some((text) => text.includes('javascript:'))) return;
    logWarning(new Error(`Dangerous call to "${name}" with [${texts.join(',')}].`));
  }

  // Events

  addEventListener(event: string, listener: ApiListener): void {
    this.subscribe(event, this.getSubscriber(listener));
  }

  private subscribe(event: string, subscriber: ApiMethod): void {
    const { events } = this.application;
    events.publicChannel.subscribe(event, subscriber);
    events.raiseInternalEvent('hostinterest', event);
  }

  removeEventListener(event: string, listener: ApiListener): void {
    this.application.events.publicChannel.unsubscribe(event, this.getSubscriber(listener));
  }

  /**
   * Returns the function that is subscribed for this listener. If the listener is a name, this is always the same
   * function, so that it can be unsubscribed.
   */
  private getSubscriber(listener: ApiListener): ApiMethod {
    if (typeof listener !== 'string') return listener;
    let subscriber = this.namedListeners.get(listener);
    if (!subscriber) {
      subscriber = (...args) => callListener(listener, args);
      this.namedListeners.set(listener, subscriber);
    }
    return subscriber;
  }

  raiseApiEvent<E extends PlayerEvent>(name: E, ...args: PlayerEventMap[E]): void {
    this.application.events.raiseApiEvent(name, ...args);
  }

  raiseInternalEvent<E extends PlayerEvent>(name: E, ...args: PlayerEventMap[E]): void {
    this.application.events.raiseInternalEvent(name, ...args);
  }

  /** Logs an event. Usually asks the embed page to log it, because that page has the event log. */
  logToGel(payloadName: string, payload: Record<string, unknown>): void {
    const { experiments } = this.application.config;
    if (experiments.isEnabled('web_player_gel_logging_killswitch')) return;
    if (experiments.isEnabled('web_player_gel_direct')) logGenericEvent(payloadName, payload);
    else this.raiseApiEvent('onLogToGel', { payload_name: payloadName, payload });
  }

  // The plain object

  /**
   * Returns the methods as a plain object, for scripts that don't know this class. Listeners that are added through
   * this object get one argument: `{ target, data }`.
   */
  getPlayerApiObject(): Record<string, ApiMethod> {
    return (this.plainObject ??= this.createPlainObject());
  }

  private createPlainObject(): Record<string, ApiMethod> {
    const plainObject: Record<string, ApiMethod> = {};
    for (const table of [this.methods.external, this.methods.internal]) {
      table.forEach((method, name) => {
        plainObject[name] = method;
      });
    }
    plainObject.addEventListener = (event: string, listener: ApiListener) => this.addPlainListener(event, listener);
    plainObject.removeEventListener = (event: string, listener: ApiListener) =>
      this.removePlainListener(event, listener);
    return plainObject;
  }

  /**
   * `addEventListener` of the object that `getPlayerApiObject` returns. Adding the same listener twice has no effect.
   */
  private addPlainListener(event: string, listener: ApiListener): void {
    const listeners = this.plainListeners.get(event) ?? new Map<ApiListener, ApiMethod>();
    this.plainListeners.set(event, listeners);
    if (listeners.has(listener)) return;
    const subscriber = (data: unknown) => callListener(listener, [{ target: this.plainObject, data }]);
    listeners.set(listener, subscriber);
    this.subscribe(event, subscriber);
  }

  private removePlainListener(event: string, listener: ApiListener): void {
    const subscriber = this.plainListeners.get(event)?.get(listener);
    if (!subscriber) return;
    this.plainListeners.get(event)?.delete(listener);
    this.application.events.publicChannel.unsubscribe(event, subscriber);
  }

  protected override releaseResources(): void {
    const element = this.exposingElement;
    this.exposingElement = null;
    // Deletes the methods from the player's element. This brings back its native ones of the same name, such as
    // `addEventListener`.
    if (element) for (const name of this.getInternalApiInterface()) delete element[name];
    this.namedListeners.clear();
    this.plainListeners.clear();
    super.releaseResources();
  }
}

/**
 * Calls the listener. A function given by name is looked up at each call, because the page may define or delete it at
 * any time.
 */
function callListener(listener: ApiListener, args: unknown[]): void {
  const callback = typeof listener === 'string' ? getPageGlobal(listener) : listener;
  if (typeof callback === 'function') callback.apply(pageWindow, args);
}
