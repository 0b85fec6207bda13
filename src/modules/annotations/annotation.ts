import { MAX_CARD_LIST_ENTRIES } from '../../base/values/list-limits';

/** The address of a link, and how it opens. */
export interface AnnotationLink {
  readonly value: string;
  /** Opens in the page itself, or in a new window. */
  readonly target: 'current' | 'new';
  readonly pauseOnNavigation: boolean;
  /** Whether an icon marks the annotation as a link. Set only for annotations on the picture. */
  readonly showLinkIcon?: boolean;
}

export interface AnnotationAction {
  readonly type: string;
  /** The event that starts the action, such as "click" or "shown". */
  readonly trigger: string;
  readonly link: AnnotationLink | null;
}

/** Values from the service. Any of them may be missing or of another type. */
export type AnnotationData = Readonly<Record<string, unknown>>;

/** One element of the document that describes a video's annotations. */
export interface Annotation {
  readonly id: string;
  readonly type: string;
  readonly style: string;
  readonly data: AnnotationData;
  /** A query string that describes the annotation in reports. */
  readonly logData: string;
  /** Identifies the annotation to the page that its link opens. */
  readonly itct: string;
  readonly actions: readonly AnnotationAction[];
}

/** A place on the picture at one time. Sizes are percents of a picture of 640 by 360. */
export interface AnnotationRegion {
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
  /** The second of the video at which the annotation is at this place. */
  readonly t: number;
  /** Annotations with higher numbers are in front. */
  readonly d: number;
  /**
   * Distance in pixels from the left (`px`) or top edge; if negative, from the right or bottom edge. If 0, `x` or `y`
   * applies.
   */
  readonly px: number;
  readonly py: number;
  /** How the annotation's size depends on the picture's: at 0 it never changes, at 1 it grows with the picture. */
  readonly scaleSlopeX: number;
  readonly scaleSlopeY: number;
  /** Which side of the picture scales the annotation horizontally, then vertically. "xx" uses the width for both. */
  readonly scaleDimension: string;
}

export interface AnchoredRegion extends AnnotationRegion {
  /** The point that a speech bubble points to. */
  readonly sx: number;
  readonly sy: number;
}

/** The places of an annotation over time. Only the first list that isn't empty is used. */
export interface MovingRegion {
  readonly rectRegions: readonly AnnotationRegion[];
  readonly anchoredRegions: readonly AnchoredRegion[];
  readonly shapelessRegions: readonly AnnotationRegion[];
}

export interface AnnotationSegment {
  /** Places are measured from the corner of the annotation with this id. */
  readonly spaceRelative: string;
  readonly movingRegions: readonly MovingRegion[];
}

export interface AppearanceGradient {
  /** Start (`x1`, `y1`) and end (`x2`, `y2`) of the gradient, in percent of the shape's size. */
  readonly x1: number;
  readonly y1: number;
  readonly x2: number;
  readonly y2: number;
  readonly color1: string;
  readonly color2: string;
  readonly opacity1: number;
  readonly opacity2: number;
}

/** Padding in percent of a picture of 640 by 360. */
export interface AnnotationPadding {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}

export interface AnnotationAppearance {
  readonly fgColor: string;
  readonly bgColor: string;
  readonly borderColor: string;
  readonly highlightFontColor: string;
  readonly borderWidth: number;
  readonly bgAlpha: number;
  readonly highlightWidth: number;
  /** Font size in percent of the picture's height. */
  readonly textSize: number;
  readonly cornerRadius: number;
  readonly textAlign: string;
  readonly fontWeight: string;
  readonly padding: AnnotationPadding | null;
  readonly effects: readonly string[];
  readonly gradient: AppearanceGradient | null;
}

export interface TriggerCondition {
  readonly state: string;
  /** Id of the annotation that must be in this state. If empty, the player must be in it. */
  readonly ref: string;
}

/** Shows an annotation while all of its conditions are met. */
export interface AnnotationTrigger {
  readonly conditions: readonly TriggerCondition[];
  readonly notConditions: readonly TriggerCondition[];
  readonly showDelay: boolean;
  readonly hideDelay: boolean;
}

/** A note, bubble, highlight or marker, shown at a place on the picture or for a span of time. */
export interface LegacyAnnotation extends Annotation {
  readonly text: string;
  readonly segment: AnnotationSegment | null;
  readonly triggers: readonly AnnotationTrigger[];
  readonly appearance: AnnotationAppearance;
  /** Whether places are relative to the whole player instead of the picture. */
  readonly isPlayerRelative: boolean;
  readonly closeable: boolean;
}

export function getOpenUrlLink({ actions }: Annotation): AnnotationLink | null {
  return actions.find(({ type, link }) => type === 'openUrl' && link)?.link ?? null;
}

export function showLinkIcon({ actions }: Annotation): boolean {
  return actions.some(({ link }) => link?.showLinkIcon);
}

export function hasClickAction({ actions }: Annotation): boolean {
  return actions.some(({ trigger }) => trigger === 'click');
}

export function firstMovingRegion({ segment }: LegacyAnnotation): MovingRegion | null {
  return segment?.movingRegions[0] ?? null;
}

/** Returns the annotation's places in the order of the document. */
export function getRegions(annotation: LegacyAnnotation): readonly AnnotationRegion[] {
  const moving = firstMovingRegion(annotation);
  const lists = moving ? [moving.rectRegions, moving.anchoredRegions, moving.shapelessRegions] : [];
  return lists.find(({ length }) => length) ?? [];
}

export function firstRegion(annotation: LegacyAnnotation): AnnotationRegion | null {
  return getRegions(annotation)[0] ?? null;
}

export function toText(value: unknown): string {
  return value === undefined || value === null ? '' : String(value);
}

/** Converts a value to a number. Returns `fallback` if the value is missing or isn't a number. */
export function toNumber(value: unknown, fallback = 0): number {
  const number = Number(value ?? fallback);
  return Number.isFinite(number) ? number : fallback;
}

export function toRecord(value: unknown): AnnotationData {
  return typeof value === 'object' && value && !Array.isArray(value) ? (value as AnnotationData) : {};
}

/** Returns the list's first entries, as many as any real list has. */
export function toList(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value.slice(0, MAX_CARD_LIST_ENTRIES) : [];
}
