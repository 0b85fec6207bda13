import { type DomHandler, DomListenerGroup, type DomListenerRecord } from '../base/dom/dom-listener-group';
import { MAX_SHOWN_LENGTH } from '../base/dom/html-text';
import { Disposable } from '../base/events/disposable';
import { EventPublisher } from '../base/events/event-publisher';
import type { AnyTopics, TopicCallback, TopicMap } from '../base/events/pub-sub';
import { sanitizeUrl, toWebUrl } from '../base/net/safe-urls';
import { isInternetExplorer } from '../base/page/user-agent';
import { passFocusOn } from './focus-passing';

const SVG_NAMESPACE = 'http://www.w3.org/2000/svg';
const XLINK_NAMESPACE = 'http://www.w3.org/1999/xlink';

/**
 * What an element can contain: a template, a text, or an object that brings its own element. Empty entries are skipped.
 */
export type UiChild = UiTemplate | { readonly element: Element } | string | null | undefined;

/**
 * The values that `updateValue` can put into a binding. Null removes an attribute. Templates aren't among them: many
 * values come from outside, and a template can contain scripts.
 */
export type UiValue = Exclude<UiChild, UiTemplate> | Node | number | boolean | readonly UiValue[];

type AttributeValue = string | number | boolean | null | undefined;

/**
 * Describes an element and its contents. A text or attribute that is only "{{name}}" is a binding: a place that
 * `updateValue` fills later.
 */
export interface UiTemplate {
  /** An "svg" element and everything in it are SVG elements. */
  tag: string;
  /** The whole `class` attribute, or a binding for it. `namedElements` contains the element under this text. */
  class?: string;
  /** Used if `class` is missing. `namedElements` contains the element under each of these names. */
  classes?: readonly string[];
  attributes?: Readonly<Record<string, AttributeValue>>;
  /** The element's text. If it is set, `children` is ignored. */
  text?: string;
  children?: readonly UiChild[];
  /** Adds a copy of this SVG drawing as a shadow, behind all drawings in the same element. */
  shadow?: boolean;
}

/** The place that a binding fills. `slot` is "child" for the node's contents, or the name of an attribute. */
interface Binding {
  readonly node: HTMLElement;
  readonly slot: string;
}

let lastElementId = 0;

/** Returns an id that no other element of the page has. */
export function generateElementId(): string {
  return `zvp-id-${++lastElementId}`;
}

/** Builds an element and its contents from a template. The values of the template's bindings can be changed. */
export class UiComponent extends Disposable {
  readonly element: HTMLElement;
  /** The elements by the classes in their template. */
  namedElements: Record<string, HTMLElement> = {};
  private bindings: Record<string, Binding> = {};

  constructor(template: UiTemplate) {
    super();
    this.element = this.buildTemplateElement(template);
  }

  attachTo(parent: Node, index?: number): void {
    parent.insertBefore(this.element, (index === undefined ? null : parent.childNodes[index]) ?? null);
  }

  detachComponentElement(): void {
    passFocusOn(this.element);
    this.element.parentNode?.removeChild(this.element);
  }

  update(values: Readonly<Record<string, UiValue>>): void {
    for (const name of Object.keys(values)) this.updateValue(name, values[name]);
  }

  /** Sets the value of a binding. Does nothing if the template has no binding with this name. */
  updateValue(name: string, value: UiValue): void {
    const binding = this.bindings[`{{${name}}}`];
    if (binding) this.applyBoundValue(binding.node, binding.slot, value);
  }

  /** Builds an element for `updateValue`. The bindings in the template become bindings of this component. */
  buildTemplateElement(template: UiTemplate, isInSvg = false): HTMLElement {
    const isSvg = isInSvg || template.tag === 'svg';
    const element = createElement(template.tag, isSvg);
    this.applyClasses(element, template);
    if (template.text) this.appendText(element, template.text);
    else if (template.children) this.appendChildren(element, template.children, isSvg);

    const attributes = template.attributes ?? {};
    for (const name of Object.keys(attributes)) {
      const value = attributes[name] ?? null;
      if (value !== null) this.applyBoundValue(element, name, this.registerBinding(element, name, value));
    }
    return element;
  }

  private applyClasses(element: HTMLElement, template: UiTemplate): void {
    if (template.class) {
      const name = this.registerBinding(element, 'class', template.class);
      if (name === null) return;
      element.setAttribute('class', name);
      this.namedElements[name] = element;
    } else if (template.classes) {
      element.setAttribute('class', template.classes.join(' '));
      for (const name of template.classes) this.namedElements[name] = element;
    }
  }

  private appendText(element: HTMLElement, text: string): void {
    const literal = this.registerBinding(element, 'child', text);
    if (literal !== null) element.appendChild(document.createTextNode(literal));
  }

  private appendChildren(element: HTMLElement, children: readonly UiChild[], isSvg: boolean): void {
    let shadowCount = 0;
    for (const child of children) {
      if (!child) continue;
      if (typeof child === 'string') {
        this.appendText(element, child);
      } else if ('element' in child) {
        element.appendChild(child.element);
      } else {
        const built = element.appendChild(this.buildTemplateElement(child, isSvg));
        if (child.shadow) element.insertBefore(createShadowCopy(built), element.childNodes[shadowCount++]);
      }
    }
  }

  /** Returns the value, or null if it is a binding, which `updateValue` fills later. */
  private registerBinding<T extends string | number | boolean>(node: HTMLElement, slot: string, value: T): T | null {
    if (typeof value !== 'string' || !value.startsWith('{{')) return value;
    this.bindings[value] = { node, slot };
    return null;
  }

  private applyBoundValue(node: HTMLElement, slot: string, value: UiValue): void {
    if (slot === 'child') {
      node.textContent = '';
      for (const entry of Array.isArray(value) ? value : [value]) this.appendValue(node, entry);
    } else if (slot === 'style') {
      node.style.cssText = value ? String(value) : '';
    } else if (value === null || value === undefined) {
      node.removeAttribute(slot);
    } else {
      node.setAttribute(slot, passAttribute(node, slot, String(value)));
    }
  }

  private appendValue(parent: HTMLElement, value: UiValue): void {
    if (value === null || value === undefined) return;
    const node = value instanceof Node ? value : (value as { element?: unknown }).element;
    if (node instanceof Node) {
      parent.appendChild(node);
    } else {
      String(value)
        .slice(0, MAX_SHOWN_LENGTH)
        .split('\n')
        .forEach((line, i) => {
          if (i > 0) parent.appendChild(document.createElement('br'));
          parent.appendChild(document.createTextNode(line));
        });
    }
  }

  protected override releaseResources(): void {
    this.bindings = {};
    this.namedElements = {};
    this.detachComponentElement();
    super.releaseResources();
  }
}

/**
 * Creates an element. SVG elements get the type of HTML elements, too, because the components only use what both have.
 */
function createElement(tag: string, isSvg: boolean): HTMLElement {
  if (!isSvg) return document.createElement(tag);
  const element = document.createElementNS(SVG_NAMESPACE, tag) as Element as HTMLElement;
  // In Internet Explorer, the Tab key would otherwise stop at every drawing.
  if (isInternetExplorer()) element.setAttribute('focusable', 'false');
  return element;
}

/** Makes addresses safe: none may run as a script. Images can't run scripts, so their addresses stay as they are. */
function passAttribute({ localName }: Element, name: string, value: string): string {
  if (name === 'href') return sanitizeUrl(value);
  return name === 'src' && localName !== 'img' ? toWebUrl(value) : value;
}

function createShadowCopy(original: HTMLElement): Element {
  original.id = generateElementId();
  const copy = createElement('use', true);
  copy.setAttribute('class', 'zvp-svg-shadow');
  copy.setAttributeNS(XLINK_NAMESPACE, 'href', `#${original.id}`);
  return copy;
}

/**
 * Base class of everything that the player shows. The element can be hidden. Its listeners are removed when it is
 * disposed.
 */
export class UiElement extends UiComponent {
  /** The `display` of the element while it is shown. Empty, so that the style sheet decides. */
  protected readonly shownDisplay = '';
  /**
   * False after `hide`. True at first, even if the style sheet hides the element: an element that must start hidden
   * calls `hide`.
   */
  visible = true;
  private readonly listenerRecords = new DomListenerGroup(this);

  /** Sets the value of the binding "content", or of another one. */
  setContent(value: UiValue, bindingName = 'content'): void {
    this.updateValue(bindingName, value);
  }

  show(): void {
    if (this.visible) return;
    this.element.style.display = this.shownDisplay;
    this.visible = true;
  }

  hide(): void {
    if (!this.visible) return;
    passFocusOn(this.element);
    this.element.style.display = 'none';
    this.visible = false;
  }

  setComponentVisible(visible: boolean): void {
    if (visible) this.show();
    else this.hide();
  }

  /** Listens to an event of the element. In the handler, `this` is `context`, or by default this component. */
  listen(type: string, handler: DomHandler, context?: unknown): DomListenerRecord {
    return this.listenOn(this.element, type, handler, context);
  }

  listenOn(target: EventTarget, type: string, handler: DomHandler, context?: unknown): DomListenerRecord {
    return this.listenerRecords.listen(target, type, handler, context);
  }

  unlisten(record: DomListenerRecord): void {
    this.listenerRecords.unlisten(record);
  }

  focus(): void {
    this.element.focus();
  }

  protected override releaseResources(): void {
    this.listenerRecords.dispose();
    super.releaseResources();
  }
}

/** An element that publishes events of its own. */
export class PublishingUiElement<Topics extends TopicMap = AnyTopics> extends UiElement {
  private readonly publisher = this.registerDisposable(new EventPublisher<Topics>());

  /** Returns the subscription's key, or 0 if the element is disposed. */
  subscribe<T extends keyof Topics & string, C = unknown>(
    topic: T,
    callback: TopicCallback<Topics[T], C>,
    context?: C,
  ): number {
    return this.publisher.subscribe(topic, callback, context);
  }

  unsubscribe<T extends keyof Topics & string, C = unknown>(
    topic: T,
    callback: TopicCallback<Topics[T], C>,
    context?: C,
  ): boolean {
    return this.publisher.unsubscribe(topic, callback, context);
  }

  unsubscribeByKey(key: number): boolean {
    return this.publisher.unsubscribeByKey(key);
  }

  publish<T extends keyof Topics & string>(topic: T, ...args: Topics[T]): boolean {
    return this.publisher.publish(topic, ...args);
  }
}
