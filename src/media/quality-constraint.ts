import type { MediaFormat } from './media-format';
import { isQualityName, type QualityName, qualityHeights } from './quality-names';

/**
 * Why a constraint was set. Reported with every change of the video format: p no reason, s the page's preset or the
 * viewer's stored preference, r player size, o device, d default caps, c quality forced by the video, m requested
 * through the API, a automatic again, b stalls, e low engagement, v background, u chosen by the server, i first choice.
 */
export type QualityReason = 'p' | 's' | 'r' | 'o' | 'd' | 'c' | 'm' | 'a' | 'b' | 'e' | 'v' | 'u' | 'i';

/** The allowed range of picture heights. 0 means no limit. These objects are never changed. */
export interface QualityConstraint {
  readonly minHeight: number;
  readonly maxHeight: number;
  /** Whether this constraint replaces others when they are combined. */
  readonly forced: boolean;
  readonly reason: QualityReason;
}

export const unconstrainedQualityConstraint: QualityConstraint = {
  minHeight: 0,
  maxHeight: 0,
  forced: false,
  reason: 'p',
};

const heightOf = (name: string | null | undefined) => (isQualityName(name) ? qualityHeights[name] : 0);

/** Returns a constraint from the lower to the upper quality. An unknown name sets no limit. */
export function createQualityConstraint(
  minQuality: string | null | undefined,
  maxQuality: string | null | undefined,
  forced: boolean,
  reason: QualityReason,
): QualityConstraint {
  return { minHeight: heightOf(minQuality), maxHeight: heightOf(maxQuality), forced, reason };
}

export function qualityConstraintsEqual(a: QualityConstraint, b: QualityConstraint): boolean {
  return a.minHeight === b.minHeight && a.maxHeight === b.maxHeight && a.forced === b.forced && a.reason === b.reason;
}

export function isAutoQualityConstraint(constraint: QualityConstraint): boolean {
  return !constraint.minHeight && !constraint.maxHeight;
}

/** Whether the constraint allows exactly one quality. */
export function isLocked(constraint: QualityConstraint): boolean {
  return constraint.forced && constraint.minHeight !== 0 && constraint.minHeight === constraint.maxHeight;
}

export function isQualityAllowed({ minHeight, maxHeight }: QualityConstraint, quality: string): boolean {
  const height = heightOf(quality);
  return minHeight <= height && (!maxHeight || maxHeight >= height);
}

export function allowsFormat(constraint: QualityConstraint, format: MediaFormat): boolean {
  return format.video !== null && isQualityAllowed(constraint, format.video.quality);
}

/**
 * Returns the name of the upper limit or, if there is none, of the lower one. "auto" if no quality has exactly that
 * height.
 */
export function getConstraintQuality({ minHeight, maxHeight }: QualityConstraint): QualityName {
  const height = maxHeight || minHeight;
  const names = Object.keys(qualityHeights) as QualityName[];
  return names.find((name) => qualityHeights[name] === height) ?? 'auto';
}

/**
 * Combines two constraints into one. The order matters. If `b` is forced, it replaces `a`. If only `a` is forced, and
 * has a limit, `b` is ignored. If `b` is forced but has no limits, the result has none either, and isn't forced.
 */
export function intersectQualityConstraints(a: QualityConstraint, b: QualityConstraint): QualityConstraint {
  if (b.forced && isAutoQualityConstraint(b)) return unconstrainedQualityConstraint;
  if (b.forced || isAutoQualityConstraint(a)) return b;
  if (a.forced || isAutoQualityConstraint(b)) return a;

  const maxHeight = a.maxHeight && b.maxHeight ? Math.min(a.maxHeight, b.maxHeight) : a.maxHeight || b.maxHeight;
  const highestMin = Math.max(a.minHeight, b.minHeight);
  const minHeight = maxHeight ? Math.min(highestMin, maxHeight) : highestMin;
  if (minHeight === a.minHeight && maxHeight === a.maxHeight) return a;
  return { minHeight, maxHeight, forced: false, reason: maxHeight === a.maxHeight ? a.reason : b.reason };
}
