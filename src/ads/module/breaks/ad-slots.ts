import { AdBreakKind, AdBreakPosition } from '../../ad-break-position';

/** The first seconds belong to the video: an overlay for the start is put off to this one. */
export const DELAYED_OVERLAY_SECONDS = 10;

/**
 * "0,30,-1": before the video, at 30 seconds, after it. Without slots there is one break, before the video. Independent
 * breaks come besides.
 */
export function getAdBreakPositions(adSlots = '0', independentOffsets = ''): AdBreakPosition[] {
  // What is no number stands for the start. Two breaks can't share a place.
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

/** In the order in which playback comes to them. */
function compareAdBreakPositions(a: AdBreakPosition, b: AdBreakPosition): number {
  return getSortOffset(a) - getSortOffset(b) || a.kind - b.kind;
}

function getSortOffset({ kind, offset = 0 }: AdBreakPosition): number {
  return kind === AdBreakKind.Postroll ? Number.MAX_VALUE : offset;
}
