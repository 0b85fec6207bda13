import { logError } from '../logging/error-log';
import { getPageGlobal, setPageGlobal } from '../page/page-globals';
import { hasGlobalScheduler, scheduleJob } from '../timing/job-scheduler';
import { setGuardedTimeout } from '../timing/timers';
import { hasOwn } from '../values/own-properties';
import { type SharedInstance, SharedPubSub, type TopicKeys } from './shared-pub-sub';

/**
 * The data of a typed topic. Subclasses pass their version and their constructor's arguments. If another script of the
 * page receives the data, it creates an object of its own class from them.
 */
export class PubSub2Data {
  constructor(
    readonly version: number,
    readonly args: readonly unknown[],
  ) {}
}

export interface PubSub2DataClass<Data extends PubSub2Data> {
  // biome-ignore lint/suspicious/noExplicitAny: each payload class has arguments of its own.
  new (...args: any[]): Data;
  /** The version of this class. Undefined until data of another script arrives for the first time. */
  knownVersion?: number;
}

export class PubSub2Topic<Data extends PubSub2Data> {
  constructor(
    readonly topic: string,
    readonly dataClass: PubSub2DataClass<Data>,
  ) {}

  toString(): string {
    return this.topic;
  }
}

/** Published when an action has shown its main content, `time` milliseconds after its start. */
export class AftRecordedData extends PubSub2Data {
  constructor(time: number, namespace = '') {
    super(1, [time, namespace]);
  }
}

/**
 * Published when a latency report was sent. `aftTime` is the time in milliseconds until the main content was visible.
 */
export class TimingSentData extends PubSub2Data {
  constructor(
    readonly aftTime: number,
    namespace = '',
  ) {
    super(1, [aftTime, namespace]);
  }
}

export const AFT_RECORDED = /* @__PURE__ */ new PubSub2Topic('aft-recorded', AftRecordedData);
export const TIMING_SENT = /* @__PURE__ */ new PubSub2Topic('timing-sent', TimingSentData);

const PREFIX = 'zvPubsub2Pubsub2';
const SKIPPED_KEY = `${PREFIX}SkipSubKey`;
const topics = /* @__PURE__ */ createTopics();

function createTopics(): SharedPubSub {
  setPageGlobal(SKIPPED_KEY, null);
  return new SharedPubSub(PREFIX);
}

export function getPubSub2Instance(): SharedInstance | undefined {
  return topics.getInstance();
}

export function publishPubSub2<Data extends PubSub2Data>(topic: PubSub2Topic<Data>, data?: Data): void {
  topics.getInstance()?.publish(topic.toString(), topic, data);
}

/**
 * Calls back with the data of each event of the topic. Returns the subscription's key, or 0 if the page has no shared
 * instance.
 */
export function subscribePubSub2<Data extends PubSub2Data, Context = unknown>(
  topic: PubSub2Topic<Data>,
  callback: (this: Context, data: Data) => unknown,
  context: Context = window as Context,
): number {
  const name = topic.toString();
  return topics.subscribe(name, (key, [publishedTopic, data]) => {
    if (getPageGlobal(SKIPPED_KEY) === key) return;
    const run = () => {
      try {
        if (!topics.isSubscribed(key)) return;
        const foreign = data && publishedTopic !== topic;
        callback.call(context, foreign ? rebuildData(topic, data as PubSub2Data) : (data as Data));
      } catch (error) {
        logError(error);
      }
    };
    if (!topics.isMarked('IsAsync', name)) run();
    else if (hasGlobalScheduler()) scheduleJob(run);
    else setGuardedTimeout(run, 0);
  });
}

export function unsubscribePubSub2(keys: TopicKeys): void {
  topics.unsubscribe(keys);
}

export function subscribeOnceToTimingSent<Context = unknown>(
  callback: (this: Context, data: TimingSentData) => unknown,
  context?: Context,
): number {
  const key = subscribePubSub2(TIMING_SENT, (data) => {
    try {
      callback.call(context as Context, data);
    } finally {
      unsubscribePubSub2(key);
    }
  });
  return key;
}

/** Copies the data of another script into an object of the subscriber's own class. */
function rebuildData<Data extends PubSub2Data>(topic: PubSub2Topic<Data>, data: PubSub2Data): Data {
  try {
    return deserializeData(topic.dataClass, data);
  } catch (error) {
    throw prefixError(error, `zv.pubsub2.pubsub2 cross-binary conversion error for ${topic}: `);
  }
}

function deserializeData<Data extends PubSub2Data>(dataClass: PubSub2DataClass<Data>, data: PubSub2Data): Data {
  const prefix = 'zv.pubsub2.Data.deserialize(): ';
  if (!data.args?.length || !data.version) throw new Error(`${prefix}serializedData is incomplete.`);
  if (readVersion(dataClass) !== data.version) throw new Error(`${prefix}serializedData version is incompatible.`);
  try {
    return new dataClass(...data.args);
  } catch (error) {
    throw prefixError(error, prefix);
  }
}

function readVersion<Data extends PubSub2Data>(dataClass: PubSub2DataClass<Data>): number | undefined {
  if (!hasOwn(dataClass, 'knownVersion')) {
    try {
      dataClass.knownVersion = new dataClass().version;
    } catch {
      dataClass.knownVersion = undefined;
    }
  }
  return dataClass.knownVersion;
}

function prefixError(error: unknown, prefix: string): Error {
  const prefixed = error instanceof Error ? error : new Error(String(error));
  prefixed.message = prefix + prefixed.message;
  return prefixed;
}
