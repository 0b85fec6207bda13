import { Disposable } from '../events/disposable';
import { wrapWithErrorLogging } from '../logging/error-log';

// biome-ignore lint/suspicious/noExplicitAny: the event's type depends on its name, which is open here.
export type DomHandler = (this: any, event: any) => unknown;

export interface DomListenerRecord {
  readonly target: EventTarget;
  readonly name: string;
  readonly handler: EventListener;
}

/** DOM listeners that are removed together with their owner. */
export class DomListenerGroup extends Disposable {
  private records: DomListenerRecord[] = [];
  private readonly context: unknown;

  /** `context` is the value of `this` in the handlers. The default is this group. */
  constructor(context?: unknown) {
    super();
    this.context = context ?? this;
  }

  listen(
    target: EventTarget,
    name: string,
    handler: DomHandler,
    context?: unknown,
    passive = false,
  ): DomListenerRecord {
    const record = {
      target,
      name,
      handler: wrapWithErrorLogging(handler.bind(context ?? this.context)) as EventListener,
    };
    target.addEventListener(name, record.handler, passive ? { passive } : undefined);
    this.records.push(record);
    return record;
  }

  listenMultipleDomEvents(target: EventTarget, names: readonly string[], handler: DomHandler): void {
    for (const name of names) this.listen(target, name, handler);
  }

  unlisten(record: DomListenerRecord): void {
    const index = this.records.indexOf(record);
    if (index < 0) return;
    this.records.splice(index, 1);
    record.target.removeEventListener(record.name, record.handler);
  }

  removeAllDomListeners(): void {
    for (let record = this.records.pop(); record; record = this.records.pop()) {
      record.target.removeEventListener(record.name, record.handler);
    }
  }

  protected override releaseResources(): void {
    this.removeAllDomListeners();
    super.releaseResources();
  }
}
