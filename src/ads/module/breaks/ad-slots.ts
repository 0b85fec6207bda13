import { AdBreakKind, AdBreakPosition } from '../../ad-break-position';

/** An overlay for the video's start is shown only at this second, so that the first seconds stay free. */
export const DELAYED_OVERLAY_SECONDS = 10;

/**
 * Reads the times of the breaks, such as "0,30,-1": before the video, at 30 seconds and after it. The default is one
 * break before the video. Independent breaks are added to these.
 */
export function getAdBreakPositions(adSlots = '0', independentOffsets = ''): AdBreakPosition[] {
  // Invalid numbers count as 0. Duplicates are dropped.
  const offsets = new Set(adSlots.split(',').map((slot) => Math.max(Number(slot) || 0, -1)));
  const independent = independentOffsets ? independentOffsets.split(',') : [];
  return [
    ...[...offsets].map(createPosition),
    ...independent.map((offset) => new AdBreakPosition(AdBreakKind.Independent, Number(offset))),
  ].sort(compareAdBreakPositions);
}

function createPosition(offset: number): AdBreakPosition {
  if (offset > 0) return new AdBreakPosition(AdBreakKind.Midroll, offset);
  return new AdBreakPosition(offset < 0 ? AdBreakKind.Postroll : AdBreakKind.Preroll);
}

/** Sorts breaks in the order in which playback reaches them. */
function compareAdBreakPositions(a: AdBreakPosition, b: AdBreakPosition): number {
  return getSortOffset(a) - getSortOffset(b) || a.kind - b.kind;
}

function getSortOffset({ kind, offset = 0 }: AdBreakPosition): number {
  return kind === AdBreakKind.Postroll ? Number.MAX_VALUE : offset;
}
