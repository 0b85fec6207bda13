/*
 * Finds out by messages what part of the page around this frame is visible. After `initialize`, a
 * timer posts requests to the frame found by `findStaticFrame` until an answer comes or the tries
 * run out. Answers pass the checks in `handleMessage`; an acknowledgement sets the state, and
 * sizes and viewports become samples for the listeners. Messages are lines of "number=value", and
 * the identity in ViewabilityState ties them to this frame, so it must be set before `initialize`.
 */
import { runGuarded } from '../../library/shared-reporting';
import { getDocumentSize, getMeasurementTime } from '../page-measures';
import type { Rect, Size } from '../rectangles';
import type { FrameIdentity, ViewabilityState } from '../viewability-state';
import { EnvironmentState, MeasurementEnvironment } from './measurement-environments';

/** The numbers of the fields in a message between frames of the ad network. */
enum Field {
  Type = 0,
  IdentityNumber = 4,
  Client = 6,
  IsRefused = 8,
  Viewport = 9,
  IdentityText = 12,
  IsPassive = 16,
  /**
   * Fallback for fields 30 and 31, used if those don't hold two finite numbers.
   */
  ViewportWidthBefore = 22,
  ViewportHeightBefore = 23,
  Domain = 27,
  Origin = 29,
  ViewportWidth = 30,
  ViewportHeight = 31,
  MethodName = 32,
  IsMonitoring = 36,
}

type FrameMessage = Readonly<Record<number, unknown>>;
type MessageType =
  | 'norb_acknowledge_monitoring'
  | 'norb_get_mode'
  | 'norb_update_data'
  | 'norb_image_request'
  | 'norb_request_monitoring'
  | 'norb_provide_mode'
  | 'norb_stop_monitoring';

/**
 * The other types are sent by this monitor and ignored when received. The element type is
 * `unknown` because `includes` gets an unchecked value.
 */
const receivedTypes: readonly unknown[] = [
  'norb_acknowledge_monitoring',
  'norb_get_mode',
  'norb_update_data',
  'norb_image_request',
] satisfies MessageType[];

/**
 * Fields in none of these lists, such as the viewport or the method name, stay text.
 */
const fieldReaders: readonly (readonly [fields: readonly number[], read: (text: string) => unknown])[] = [
  [[5, 8, 11, 15, 16, 18, 26, 36], (text) => text === 'true'],
  [[4, 6, 7, 20, 21, 22, 23, 24, 25, 28, 29, 30, 31, 33], Number],
  [[3, 19], decodeText],
];

function decodeText(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    throw new Error(`Error: URI malformed: ${text}`);
  }
}

/** Parses a message with one field in each line, such as "9=10-20-110-220". */
export function parseFrameMessage(text: string): FrameMessage | undefined {
  const message: Record<number, unknown> = {};
  for (const line of text.split('\n')) {
    // The first "=" ends the number, so a value may contain more of them: "27=a=b" gives "a=b".
    // Lines without "=" or with nothing before it are skipped.
    const end = line.indexOf('=');
    if (end <= 0) continue;
    const field = Number(line.slice(0, end));
    const read = fieldReaders.find(([fields]) => fields.includes(field))?.[1] ?? String;
    message[field] = read(line.slice(end + 1));
  }
  // Text without field 0 isn't a message of this kind. Other programs may post to the window, too.
  return Field.Type in message ? message : undefined;
}

/**
 * Numeric keys are listed in ascending order, so the type, field 0, comes first whatever order the
 * object was built in.
 */
const encodeFrameMessage = (message: FrameMessage) =>
  Object.keys(message)
    .map((field) => `${field}=${message[Number(field)]}`)
    .join('\n');

/** Returns whether a message belongs to this frame. Compares the texts if there are any, and the numbers if not. */
function isSameIdentity(own: FrameIdentity, message: FrameMessage): boolean {
  const text = message[Field.IdentityText] ?? '';
  const number = message[Field.IdentityNumber] ?? 0;
  // One text on either side is enough to decide by text: own number 7 without a text doesn't match
  // "4=7" if the message also has a text. The number 0 means none and matches nothing.
  return own.text || text ? own.text === text : own.number !== 0 && own.number === number;
}

function parseViewport(text: unknown): Rect | undefined {
  const numbers = String(text).split('-').map(Number);
  // "10-20-110-220" gives top 10, left 20, bottom 110 and right 220. Another count of numbers
  // gives undefined.
  const [top, left, bottom, right] = numbers;
  return numbers.length === 4 ? { top, right, bottom, left } : undefined;
}

const REQUEST_INTERVAL = 500;
/**
 * The eleventh tick fails, 5.5 seconds after the start, or after 5 if the first tick came at once.
 */
const MAX_TRIES = 10;
const MESSAGE_ERROR = 118;
const TICK_ERROR = 197;
const REPLY_ERROR = 406;
/** Identifies this monitor as the sender of a message. */
const CLIENT = 4;
const MAX_LEVELS = 5;

/** Globals by which frames of the ad network find each other. */
type NetworkWindow = Window & {
  Norb_Adlume_getAdAdapterInstance?: unknown;
  norbix_osd_static_frame?: Window;
  trelmo_0?: NetworkWindow;
};

/**
 * Asks a frame higher up in the page what is visible. This frame can't see that, because it is on another site's page.
 */
export class OsdFrameMonitor extends MeasurementEnvironment {
  /**
   * Told of each accepted message before the monitor itself acts on it, even if its data are not
   * taken.
   */
  readonly messageListeners = new Set<(message: FrameMessage) => void>();
  private tries = 0;
  private isAcknowledged = false;
  private requestTimer = 0;

  constructor(private readonly viewability: ViewabilityState) {
    super(window, EnvironmentState.Pending, 'osd');
  }

  override isAvailable(): boolean {
    const { clientKind, flags } = this.viewability;
    return Boolean(flags.getFlagValue('osd')) && clientKind !== 4 && this.isSupported();
  }

  override isSupported(): boolean {
    return this.viewability.isInIframe;
  }

  override initialize(): void {
    if (this.isInitialized) return;
    super.initialize();
    // Without an identity no answer could match, so it fails before it listens or sets a timer.
    if (!this.hasIdentity()) {
      this.fail('ib');
      return;
    }
    this.window.addEventListener('message', this.onMessage);
    this.requestTimer = window.setInterval(() => this.tick(), REQUEST_INTERVAL);
    // Sends the first request now instead of after 500 milliseconds.
    if (this.viewability.flags.getFlagValue('srmi') === 1) this.tick();
  }

  /** Asks the other frame to stop. Messages that it still sends are handled until `dispose`. */
  override stopMonitoring(): void {
    if (!this.isInitialized || this.hasFailed()) return;
    this.postToStaticFrame(this.makeMessage('norb_stop_monitoring'));
    clearInterval(this.requestTimer);
  }

  override dispose(): void {
    super.dispose();
    this.window.removeEventListener('message', this.onMessage);
  }

  override fail(reason: string): void {
    // Stops the timer first, so a failed monitor posts no more requests.
    clearInterval(this.requestTimer);
    super.fail(reason);
  }

  private hasIdentity(): boolean {
    const { number, text } = this.viewability.frameIdentity;
    return number !== 0 || text !== '';
  }

  // Requests

  private tick(): void {
    runGuarded(TICK_ERROR, () => {
      this.tries++;
      if (this.isAcknowledged) clearInterval(this.requestTimer);
      else if (this.tries > MAX_TRIES) this.fail('no');
      else if (!this.window.postMessage) this.fail('c');
      else if (!this.hasIdentity()) this.fail('ib');
      else this.post(this.findStaticFrame(), this.describeSelf('norb_request_monitoring'));
    });
  }

  private makeMessage(type: MessageType, fields: FrameMessage = {}): FrameMessage {
    const { number, text } = this.viewability.frameIdentity;
    return { [Field.Type]: type, [Field.IdentityNumber]: number, [Field.IdentityText]: text, ...fields };
  }

  private describeSelf(type: MessageType): FrameMessage {
    const domain = this.window.document.domain;
    return this.makeMessage(type, { [Field.Client]: CLIENT, [Field.Domain]: domain, [Field.IsPassive]: false });
  }

  /** Looks for the frame that knows what is visible: in this window, in those around it, and in one child of each. */
  findStaticFrame(): Window | undefined {
    let current = this.window as NetworkWindow;
    // With this global, the own window is the target itself.
    if (current.Norb_Adlume_getAdAdapterInstance) return current;
    // Looks at up to six windows, this one and five above it. The top window is its own parent and
    // ends the search early. `parent` may be read across sites, but the globals may not, hence
    // `readFrame`.
    for (let level = 0; level <= MAX_LEVELS; level++) {
      const frame =
        readFrame(() => current.norbix_osd_static_frame) ?? readFrame(() => current.trelmo_0?.norbix_osd_static_frame);
      if (frame || current.parent === current) return frame;
      current = current.parent as NetworkWindow;
    }
    return undefined;
  }

  postToStaticFrame(message: FrameMessage): void {
    const frame = this.findStaticFrame();
    // Without a known frame, both the parent and this window get the message.
    for (const target of frame ? [frame] : [this.window.parent, this.window]) this.post(target, message);
  }

  /** Sends to any origin, because the frame may belong to any site. The messages contain nothing secret. */
  private post(target: Window | undefined, message: FrameMessage): void {
    try {
      target?.postMessage(encodeFrameMessage(message), '*');
    } catch {
      // The frame was removed meanwhile.
    }
  }

  // Answers

  private readonly onMessage = (event: MessageEvent) => {
    // Messages between these frames are text, so other data are ignored without parsing.
    if (typeof event.data === 'string') runGuarded(MESSAGE_ERROR, () => this.handleMessage(event));
  };

  private handleMessage({ data, origin, source }: MessageEvent): void {
    const message = parseFrameMessage(data);
    if (!message || !isSameIdentity(this.viewability.frameIdentity, message)) return;
    const type = message[Field.Type];
    if (!receivedTypes.includes(type)) return;
    for (const listener of this.messageListeners) listener(message);
    // The asking window gets its reply at its own origin, and the static frame is told as well.
    if (type === 'norb_get_mode' && source) {
      const reply = this.describeSelf('norb_provide_mode');
      runGuarded(REPLY_ERROR, () => (source as Window).postMessage(encodeFrameMessage(reply), origin));
      this.postToStaticFrame(reply);
    }
    // A question also proves that the other frame is there, so the requests end. The state becomes
    // ready only by an acknowledgement, in `takeData`.
    if (type === 'norb_get_mode' || type === 'norb_acknowledge_monitoring') {
      this.isAcknowledged = true;
      clearInterval(this.requestTimer);
    }
    if (Field.MethodName in message) this.name = String(message[Field.MethodName]);
    if (this.listeners.size > 0 && message[Field.Origin] !== CLIENT) this.takeData(message);
  }

  private takeData(message: FrameMessage): void {
    if (message[Field.Type] === 'norb_acknowledge_monitoring') {
      // Field 36 decides if it is present. If not, "8=true" means failure, and a message with
      // neither field means ready.
      const isMonitoring = message[Field.IsMonitoring] ?? !message[Field.IsRefused];
      this.setState(isMonitoring ? EnvironmentState.Ready : EnvironmentState.Failed);
    }
    const size =
      readSize(message, Field.ViewportWidth, Field.ViewportHeight) ??
      readSize(message, Field.ViewportWidthBefore, Field.ViewportHeightBefore);
    if (!size && !(Field.Viewport in message)) return;
    // A message may hold just the size or just the viewport. What is missing is taken from the
    // last sample: after 800 × 600, a message with a viewport alone keeps that size.
    const { viewport, viewportSize = size } = this.sample;
    // A malformed viewport gives undefined, and the one of the last sample is used below.
    const newViewport = Field.Viewport in message ? parseViewport(message[Field.Viewport]) : undefined;
    // A document size that is already known stays.
    this.viewability.documentSize ??= getDocumentSize(size ?? viewportSize ?? { width: 0, height: 0 });
    this.publishSample(this.makeSample(getMeasurementTime(), size ?? viewportSize, newViewport ?? viewport));
  }
}

function readSize(message: FrameMessage, widthField: Field, heightField: Field): Size | undefined {
  const width = message[widthField];
  const height = message[heightField];
  // Zero is a valid size, while a missing field or a text that isn't a number, read as NaN, makes
  // the whole size undefined.
  return Number.isFinite(width) && Number.isFinite(height) ? ({ width, height } as Size) : undefined;
}

/**
 * Returns what `read` finds in another window, or undefined if the window belongs to another site and can't be read.
 */
function readFrame(read: () => Window | undefined): Window | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

/**
 * Shared by all callers of the function below, so that one monitor does the asking. The `state` of
 * the first call is kept, and later ones are ignored.
 */
let monitor: OsdFrameMonitor | undefined;

export const getStaticFrameMonitor = (state: ViewabilityState) => (monitor ??= new OsdFrameMonitor(state));
