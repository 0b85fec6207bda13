/** Where a link leads, and how. */
export interface AnnotationLink {
  readonly value: string;
  /** The page itself, or a new window. */
  readonly target: 'current' | 'new';
  readonly pauseOnNavigation: boolean;
}

export interface AnnotationAction {
  readonly type: string;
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

export function getOpenUrlLink({ actions }: Annotation): AnnotationLink | null {
  return actions.find(({ type, link }) => type === 'openUrl' && link)?.link ?? null;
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
