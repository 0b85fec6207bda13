import { Disposable } from '../../base/events/disposable';
import { PubSub, type TopicCallback } from '../../base/events/pub-sub';
import { isTrustedImageUrl } from '../../base/net/trusted-urls';

// Special times for cue ranges, in milliseconds of media time. The range of the ads before a video, for example, starts
// at `BEFORE_MEDIA_START`.
export const BEFORE_MEDIA_START = -2251799813685248;
export const MEDIA_START = 0;
export const MEDIA_END = 2251799813685247;
export const AFTER_MEDIA_END = 2251799813685248;

const TIME_NAMES: readonly [time: number, name: string][] = [
  [BEFORE_MEDIA_START, 'BEFORE_MEDIA_START'],
  [MEDIA_START, 'MEDIA_START'],
  [MEDIA_END, 'MEDIA_END'],
  [AFTER_MEDIA_END, 'AFTER_MEDIA_END'],
];

export function formatCueRangeTime(time: number): string {
  const named = TIME_NAMES.find(([special]) => special === time);
  return named ? named[1] : String(time);
}

export interface CueRangeOptions {
  id?: string;
  /** If ranges start at the same time, those with a lower number are entered first. */
  priority?: number;
  /** Whether the range is shown as a marker on the progress bar. */
  visible?: boolean;
  /** CSS class of the marker. */
  style?: string;
  namespace?: string;
  /** RGB colour of the marker, as one number. */
  color?: number;
  tooltip?: unknown;
  icons?: readonly string[];
}

export type CueRangeEvents = { onEnter: [CueRange]; onExit: [CueRange] };

const DEFAULT_PRIORITY = 7;

let lastSerial = 0;

/** A span of media time that raises events when playback enters or leaves it. */
export class CueRange extends Disposable {
  readonly serial = ++lastSerial;
  readonly id: string;
  readonly priority: number;
  /** An inactive range is neither entered nor left. */
  active = true;
  /**
   * Whether the range is shown as a marker on the progress bar. This can change, for instance if an ad turns out not to
   * be available.
   */
  visible: boolean;
  readonly style: string;
  readonly namespace: string;
  /** Colour of the marker as "#rrggbb", or "". */
  readonly color: string;
  readonly tooltip: unknown;
  readonly icons: readonly string[] | null;
  private channel: PubSub<CueRangeEvents> | null = null;

  constructor(
    readonly start: number,
    /** Can change while the range is in a player: a caption may end when the next one begins. */
    public end: number,
    options: CueRangeOptions = {},
  ) {
    super();
    this.id = options.id || '';
    this.priority = options.priority || DEFAULT_PRIORITY;
    this.visible = options.visible || false;
    this.style = options.style || 'zvp-ad-progress';
    this.namespace = options.namespace || '';
    this.color = options.color ? `#${options.color.toString(16).padStart(6, '0')}` : '';
    this.tooltip = options.tooltip;
    this.icons = options.icons ? options.icons.filter((url) => isTrustedImageUrl(url)) : null;
  }

  getId(): string {
    return this.id;
  }

  /**
   * Whether the time is in the range or, with `until`, whether the whole span from `time` to `until` is. The start
   * belongs to the range, the end doesn't. A range without length contains only its start.
   */
  contains(time: number, until?: number | null): boolean {
    const holdsTime = time >= this.start && (time < this.end || (time === this.end && this.start === this.end));
    return holdsTime && (until === undefined || until === null || (time < until && until <= this.end));
  }

  subscribe<T extends keyof CueRangeEvents, C = unknown>(
    topic: T,
    callback: TopicCallback<CueRangeEvents[T], C>,
    context?: C,
  ): number {
    this.channel ??= this.registerDisposable(new PubSub<CueRangeEvents>());
    return this.channel.subscribe(topic, callback, context);
  }

  publish(topic: keyof CueRangeEvents): void {
    this.channel?.publish(topic, this);
  }

  override toString(): string {
    const times = `${formatCueRangeTime(this.start)}, ${formatCueRangeTime(this.end)}`;
    return `CueRange{${this.namespace}:${this.id}}[${times}]`;
  }
}

/** Compares two ranges for sorting: by start, then by priority, then by age. Different ranges never count as equal. */
export function compareCueRanges(a: CueRange, b: CueRange): number {
  return a.start - b.start || a.priority - b.priority || a.serial - b.serial;
}
