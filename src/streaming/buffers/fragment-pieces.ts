import { getRepresentation } from '../../media/representations/representation';
import { FragmentInfo } from '../../media/segments/fragment-info';
import type { SegmentRequest } from '../requests/segment-request';

export function isSamePiece(piece: FragmentInfo, other: FragmentInfo | null): boolean {
  return (
    piece.isSameFragment(other) &&
    piece.range?.start === other!.range?.start &&
    piece.range?.end === other!.range?.end &&
    piece.offset === other!.offset &&
    piece.length === other!.length
  );
}

/**
 * Whether both fragments are pieces of one segment. If they are parts of a file, they must also end at the same byte.
 */
export function isSameEnd(fragment: FragmentInfo, other: FragmentInfo | undefined): boolean {
  return fragment.isSameFragment(other, getRepresentation(fragment).isRangeIndexed());
}

/** Whether `entry` is a part of what `fragment` fetches. */
export function covers(fragment: FragmentInfo, entry: FragmentInfo): boolean {
  if (entry.stream !== fragment.stream) return false;
  const start = fragment.offset;
  const end = start + fragment.length;
  const entryEnd = entry.offset + entry.length;
  if (fragment.range && entry.range) {
    const shift = entry.range.start - fragment.range.start;
    return entry.offset + shift >= start && entryEnd + shift <= end;
  }
  return (
    entry.sequenceNumber === fragment.sequenceNumber &&
    entry.offset >= start &&
    (entryEnd <= end || fragment.endsSegment)
  );
}

/**
 * Returns an empty piece that marks where the track continues after a dropped request. Null if only headers had
 * arrived: then the track starts anew.
 */
export function makeResumeMarker(request: SegmentRequest): FragmentInfo | null {
  const [first] = request.info.fragments;
  const received = request.slicer?.lastDelivered;
  if ((received ?? first).isHeaderFragment()) return null;
  if (!received) return markStart(first);
  const { type, stream, range, sequenceNumber, startTime, duration, offset, length } = received;
  const marker = new FragmentInfo(type, stream, range, sequenceNumber, startTime + duration, 0, offset + length, 0);
  // The marker may be inside the segment.
  marker.pieceStart = marker.pieceEnd = received.pieceEnd;
  return marker;
}

/** Returns an empty piece that marks where `piece` starts. */
export function markStart({ type, stream, range, sequenceNumber, startTime, offset, pieceStart }: FragmentInfo) {
  const marker = new FragmentInfo(type, stream, range, sequenceNumber, startTime, 0, offset, 0);
  marker.pieceStart = marker.pieceEnd = pieceStart;
  return marker;
}
