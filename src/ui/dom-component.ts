import { makeSingleton } from '../base/events/disposable';
import { EventDispatcher } from '../base/events/event-dispatcher';
import { ListenerGroup } from '../base/events/listener-group';

/** Gives each component a number for its id. */
export class ComponentIdCounter {
  static readonly getInstance = /* @__PURE__ */ makeSingleton(ComponentIdCounter);
  private next = 0;

  draw(): number {
    return this.next++;
  }
}

/**
 * Base class of components that own an element. A component's children enter and leave the document together with it.
 */
export class DomComponent extends EventDispatcher {
  protected element: HTMLElement | null = null;
  protected parent: DomComponent | null = null;
  protected children: DomComponent[] = [];
  protected isInDocument = false;
  private id = '';
  private listenerGroup: ListenerGroup | undefined;

  constructor(protected readonly ownerDocument: Document = document) {
    super();
  }

  getId(): string {
    this.id ||= `:${ComponentIdCounter.getInstance().draw().toString(36)}`;
    return this.id;
  }

  getElement(): HTMLElement | null {
    return this.element;
  }

  createDom(): void {
    this.element = this.ownerDocument.createElement('div');
  }

  /** Puts the component's element into `container`, by default the document's body. */
  render(container?: Element | null): void {
    if (this.isInDocument) throw new Error('Component already rendered');
    if (!this.element) this.createDom();
    (container ?? this.ownerDocument.body).appendChild(this.element!);
    if (!this.parent || this.parent.isInDocument) this.enterDocument();
  }

  enterDocument(): void {
    this.isInDocument = true;
    for (const child of this.children) if (!child.isInDocument && child.element) child.enterDocument();
  }

  exitDocument(): void {
    for (const child of this.children) if (child.isInDocument) child.exitDocument();
    this.listenerGroup?.removeAll();
    this.isInDocument = false;
  }

  /** A component's events go on to its parent component. Throws if `dispatcher` is anything else. */
  override setParentDispatcher(dispatcher: EventDispatcher | undefined): void {
    if (this.parent && this.parent !== dispatcher) throw new Error('Method not supported');
    super.setParentDispatcher(dispatcher);
  }

  addChild(child: DomComponent): void {
    child.parent = this;
    child.setParentDispatcher(this);
    this.children.push(child);
  }

  /** Removes a child component. With `unrender`, its element is removed from the page, too. */
  removeChild(childOrId: DomComponent | string, unrender = false): DomComponent {
    const id = typeof childOrId === 'string' ? childOrId : childOrId.getId();
    const child = this.children.find((other) => other.getId() === id);
    if (!child) throw new Error('Child is not in parent component');
    this.children = this.children.filter((other) => other !== child);
    if (unrender) {
      child.exitDocument();
      child.element?.remove();
    }
    child.parent = null;
    child.setParentDispatcher(undefined);
    return child;
  }

  /** Returns the component's own listeners, which are removed when the component leaves the document. */
  protected getListenerGroup(): ListenerGroup {
    this.listenerGroup ??= new ListenerGroup(this);
    return this.listenerGroup;
  }

  protected override releaseResources(): void {
    if (this.isInDocument) this.exitDocument();
    this.listenerGroup?.dispose();
    for (const child of this.children) child.dispose();
    this.element?.remove();
    this.children = [];
    this.parent = null;
    this.element = null;
    super.releaseResources();
  }
}
