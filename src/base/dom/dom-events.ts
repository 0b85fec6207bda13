import { wrapWithErrorLogging } from '../logging/error-log';
import { adoptPageGlobal } from '../page/page-globals';
import { hasElementClass } from './element-classes';
import { supportsListenerOptions } from './listener-options';
import { DomEvent } from './normalized-event';

export * from './normalized-event';

// biome-ignore lint/suspicious/noExplicitAny: the receiver depends on the target, which is open here.
export type DomEventHandler = (this: any, event: DomEvent) => unknown;
export type ListenerOptions = AddEventListenerOptions | boolean;
export type ListenerTarget = EventTarget | null | undefined;

/** Add and remove operations of old browsers. */
interface LegacyTarget {
  attachEvent(name: string, listener: EventListener): void;
  detachEvent(name: string, listener: EventListener): void;
}

type ListenerRecord = [
  target: EventTarget,
  installedType: string,
  handler: DomEventHandler,
  wrapper: EventListener,
  options: ListenerOptions,
];

// Every script of the page keeps its listeners here, so that any of them can remove a listener by its key.
const listeners = /* @__PURE__ */ adoptPageGlobal<Record<string, ListenerRecord>>(
  'zvEventsEventsListeners',
  () => ({}),
);
const counter = /* @__PURE__ */ adoptPageGlobal('zvEventsEventsCounter', () => ({ count: 0 }));

/** Adds a listener and answers its key; an equal listener that stands already gives its own. "" when none was added. */
export function listenDomEvent(
  target: ListenerTarget,
  type: string,
  handler: DomEventHandler,
  options: ListenerOptions = {},
): string {
  if (!target || !(isStandardTarget(target) || 'attachEvent' in target)) return '';
  const installedType = isStandardTarget(target) ? getInstalledType(type) : type;
  const existingKey = findListener(target, installedType, handler, options);
  if (existingKey) return existingKey;

  const emulated = isStandardTarget(target) && isEmulated(type);
  const wrapper = wrapWithErrorLogging((native?: Event) => {
    const event = new DomEvent(native);
    if (emulated) {
      // Moves between the element and its children are no enter or leave.
      if (findAncestor(event.relatedTarget as Node | null, (node) => node === target)) return undefined;
      event.type = type;
    }
    event.currentTarget = target;
    return handler.call(target, event);
  });
  if (isStandardTarget(target)) target.addEventListener(installedType, wrapper, toInstalledOptions(options));
  else (target as LegacyTarget).attachEvent(`on${type}`, wrapper);

  const key = String(++counter.count);
  listeners[key] = [target, installedType, handler, wrapper, options];
  return key;
}

/** Removes listeners by key; unknown and empty keys are ignored. */
export function unlistenDomEvent(keys: string | readonly string[]): void {
  for (const key of typeof keys === 'string' ? [keys] : keys) {
    const record = listeners[key];
    if (!record) continue;
    const [target, installedType, , wrapper, options] = record;
    if (isStandardTarget(target)) target.removeEventListener(installedType, wrapper, toInstalledOptions(options));
    else (target as LegacyTarget).detachEvent(`on${installedType}`, wrapper);
    delete listeners[key];
  }
}

/** Removes every listener of a target, whoever added it. */
export function unlistenAllDomEvents(target: EventTarget): void {
  unlistenDomEvent(Object.keys(listeners).filter((key) => listeners[key][0] === target));
}

export function listenDomEventOnce(target: ListenerTarget, type: string, handler: DomEventHandler): string {
  const key = listenDomEvent(target, type, function (this: unknown, event) {
    unlistenDomEvent(key);
    return handler.call(this, event);
  });
  return key;
}

/** One listener on `root` that serves the elements below it: the nearest one that `matches` gets the event. */
export function listenDelegated(
  root: Element | Document | null | undefined,
  type: string,
  handler: DomEventHandler,
  matches: (element: Element) => boolean,
): string {
  const listeningRoot = root ?? document;
  return listenDomEvent(listeningRoot, type, (event) => {
    const found = findAncestor(
      event.target as Node | null,
      (node) => node === listeningRoot || (node instanceof Element && matches(node)),
    );
    if (!found || found === listeningRoot || (found as HTMLButtonElement).disabled) return;
    event.currentTarget = found;
    handler.call(found, event);
  });
}

export function listenDelegatedByClass(
  root: Element | Document | null | undefined,
  type: string,
  handler: DomEventHandler,
  className: string,
): string {
  return listenDelegated(root, type, handler, (element) => hasElementClass(element, className));
}

function isStandardTarget(target: EventTarget | LegacyTarget): target is EventTarget {
  return 'addEventListener' in target;
}

function isEmulated(type: string): boolean {
  return (type === 'mouseenter' || type === 'mouseleave') && !('onmouseenter' in document);
}

function getInstalledType(type: string): string {
  if (isEmulated(type)) return type === 'mouseenter' ? 'mouseover' : 'mouseout';
  if (type === 'mousewheel' && 'MozBoxSizing' in document.documentElement.style) return 'MozMousePixelScroll';
  return type;
}

function toInstalledOptions(options: ListenerOptions): ListenerOptions {
  return typeof options === 'boolean' || supportsListenerOptions() ? options : Boolean(options.capture);
}

function findListener(
  target: EventTarget,
  installedType: string,
  handler: DomEventHandler,
  options: ListenerOptions,
): string | undefined {
  return Object.keys(listeners).find((key) => {
    const record = listeners[key];
    return (
      record[0] === target && record[1] === installedType && record[2] === handler && areSameOptions(record[4], options)
    );
  });
}

function areSameOptions(a: ListenerOptions, b: ListenerOptions): boolean {
  if (typeof a === 'boolean' || typeof b === 'boolean') return a === b;
  const names = Object.keys(a) as (keyof AddEventListenerOptions)[];
  return names.length === Object.keys(b).length && names.every((name) => name in b && a[name] === b[name]);
}

/** The first node that passes `test`, from `node` itself upwards. */
function findAncestor(node: Node | null, test: (node: Node) => boolean): Node | null {
  let current = node;
  while (current && !test(current)) current = current.parentNode;
  return current;
}
