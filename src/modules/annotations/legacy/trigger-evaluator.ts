import { Disposable } from '../../../base/events/disposable';
import type { AnnotationTrigger, TriggerCondition } from '../annotation';
import type { AnnotationBus, ConditionTopic } from './annotation-bus';

/** Returns the topic that reports a state of the annotation `id`. Without `id`, it reports a state of the player. */
export function getConditionTopic(state: string, id?: string): ConditionTopic {
  return id ? `ivTriggerCondition:${state}:${id}` : `ivTriggerCondition:${state}`;
}

/** Keeps track of whether all conditions of one trigger are met. */
export class TriggerEvaluator extends Disposable {
  value = false;
  /**
   * The conditions that aren't met. A state counts as false until it is reported, so `notConditions` are met at first.
   */
  private readonly unmet = new Set<TriggerCondition>(this.trigger.conditions);

  constructor(
    private readonly bus: AnnotationBus,
    readonly trigger: AnnotationTrigger,
    private readonly onChange: (trigger: AnnotationTrigger) => void,
  ) {
    super();
    for (const condition of trigger.conditions) this.follow(condition, true);
    for (const condition of trigger.notConditions) this.follow(condition, false);
  }

  private follow(condition: TriggerCondition, wanted: boolean): void {
    const key = this.bus.subscribe(getConditionTopic(condition.state, condition.ref), (value) =>
      this.onTriggerConditionChange(condition, value === wanted),
    );
    this.addDisposeCallback(() => this.bus.unsubscribeByKey(key));
  }

  private onTriggerConditionChange(condition: TriggerCondition, isMet: boolean): void {
    if (isMet) this.unmet.delete(condition);
    else this.unmet.add(condition);
    const value = !this.unmet.size;
    if (value === this.value) return;
    this.value = value;
    this.onChange(this.trigger);
  }
}
