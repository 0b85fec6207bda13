import type { MediaFormat } from './media-format';
import { isQualityName, type QualityName, qualityHeights } from './quality-names';

/**
 * Why a constraint was set, as reported with every change of the video format: p no reason, s stored preference, r
 * player size, o device, d default caps, c quality forced by the video, m asked for through the API, a automatic again,
 * b stalls, e low engagement, v background, u chosen by the server, i first choice.
 */
export type QualityReason = 'p' | 's' | 'r' | 'o' | 'd' | 'c' | 'm' | 'a' | 'b' | 'e' | 'v' | 'u' | 'i';

/** Allowed range of picture heights. 0 means no bound. Never changed once made. */
export interface QualityConstraint {
  readonly minHeight: number;
  readonly maxHeight: number;
  /** Whether it overrides others when constraints are combined. */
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

/** An unknown quality name sets no bound. */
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

/** Whether the constraint holds playback at exactly one quality. */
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

/** Name of the upper bound, or else of the lower one; "auto" if no quality has exactly that height. */
export function getConstraintQuality({ minHeight, maxHeight }: QualityConstraint): QualityName {
  const height = maxHeight || minHeight;
  const names = Object.keys(qualityHeights) as QualityName[];
  return names.find((name) => qualityHeights[name] === height) ?? 'auto';
}

/**
 * Combines two constraints. The order matters: a forced `b` replaces `a`, and a forced `a` ignores any other `b`. A
 * forced automatic `b` removes all bounds.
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
