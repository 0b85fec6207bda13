/** Where a link leads, and how. */
export interface AnnotationLink {
  readonly value: string;
  /** The page itself, or a new window. */
  readonly target: 'current' | 'new';
  readonly pauseOnNavigation: boolean;
  /** Of annotations on the picture. */
  readonly showLinkIcon?: boolean;
}

export interface AnnotationAction {
  readonly type: string;
  /** What the action waits for: "click", "shown" ... */
  readonly trigger: string;
  readonly link: AnnotationLink | null;
}

/** Values from the service, read with care: any of them may be missing or of another type. */
export type AnnotationData = Readonly<Record<string, unknown>>;

/** One element of the document that describes what lies over a video. */
export interface Annotation {
  readonly id: string;
  readonly type: string;
  readonly style: string;
  readonly data: AnnotationData;
  /** Describes the annotation in reports, as a query text. */
  readonly logData: string;
  /** Names the annotation to the page behind its link. */
  readonly itct: string;
  readonly actions: readonly AnnotationAction[];
}

/** A place on the picture at one time. Measures are percents of a picture of 640 by 360. */
export interface AnnotationRegion {
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
  /** In seconds. */
  readonly t: number;
  /** Higher ones lie in front. */
  readonly d: number;
  /** A fixed place in pixels, from the right or bottom edge when negative. 0 leaves it to `x` and `y`. */
  readonly px: number;
  readonly py: number;
  /** From 0 for a size that stays to 1 for one that grows with the picture. */
  readonly scaleSlopeX: number;
  readonly scaleSlopeY: number;
  /** The side of the picture that each axis follows: "xy", "xx", "yy" or "yx". */
  readonly scaleDimension: string;
}

export interface AnchoredRegion extends AnnotationRegion {
  /** The point that a speech bubble comes from. */
  readonly sx: number;
  readonly sy: number;
}

/** One place in the course of time. Only one of the lists is followed. */
export interface MovingRegion {
  readonly rectRegions: readonly AnnotationRegion[];
  readonly anchoredRegions: readonly AnchoredRegion[];
  readonly shapelessRegions: readonly AnnotationRegion[];
}

export interface AnnotationSegment {
  /** Id of the annotation from whose corner the place is measured. */
  readonly spaceRelative: string;
  readonly movingRegions: readonly MovingRegion[];
}

export interface AppearanceGradient {
  /** In percent of the shape. */
  readonly x1: number;
  readonly y1: number;
  readonly x2: number;
  readonly y2: number;
  readonly color1: string;
  readonly color2: string;
  readonly opacity1: number;
  readonly opacity2: number;
}

/** In percent of a picture of 640 by 360. */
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
  /** In percent of the picture's height. */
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
  /** Id of the annotation whose state counts. Empty for the player's. */
  readonly ref: string;
}

/** Shows an annotation while all of its conditions hold. */
export interface AnnotationTrigger {
  readonly conditions: readonly TriggerCondition[];
  readonly notConditions: readonly TriggerCondition[];
  readonly showDelay: boolean;
  readonly hideDelay: boolean;
}

/** A note, bubble, highlight or marker that belongs to a place on the picture or a span of time. */
export interface LegacyAnnotation extends Annotation {
  readonly text: string;
  readonly segment: AnnotationSegment | null;
  readonly triggers: readonly AnnotationTrigger[];
  readonly appearance: AnnotationAppearance;
  /** Measured against the whole player instead of the picture. */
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

/** The places that the annotation takes, in the order of the document. */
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

/** `fallback`: for what is missing or no number. */
export function toNumber(value: unknown, fallback = 0): number {
  const number = Number(value ?? fallback);
  return Number.isFinite(number) ? number : fallback;
}

export function toRecord(value: unknown): AnnotationData {
  return typeof value === 'object' && value && !Array.isArray(value) ? (value as AnnotationData) : {};
}

export function toList(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}
