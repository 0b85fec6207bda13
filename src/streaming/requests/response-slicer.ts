import { getRepresentation } from '../../media/representations/representation';
import { byteRangeFromLength } from '../../media/segments/byte-range';
import { type FragmentInfo, FragmentType } from '../../media/segments/fragment-info';
import { MediaChunk } from '../../media/segments/media-chunk';

/** Cuts the received bytes of one request into its fragments: headers and pieces of media segments. */
export class ResponseSlicer {
  /** Pieces that were cut, but not taken yet. */
  slices: MediaChunk[] = [];
  /** The last piece that was taken. */
  lastDelivered: FragmentInfo | null = null;
  /** How many bytes have been cut so far. */
  consumed = 0;
  private mediaSeen = false;

  /** `expectedLength` is the length of the whole body, or 0 while it is unknown. */
  constructor(
    private fragments: readonly FragmentInfo[],
    readonly expectedLength = 0,
  ) {
    const [first] = fragments;
    if (expectedLength && fragments.length === 1 && !first.length) {
      first.length = expectedLength;
      first.endsSegment = true;
    }
  }

  addBlock(block: Uint8Array, isLastBlock: boolean): void {
    const blockRange = byteRangeFromLength(0, block.length);
    let position = 0;
    let fragmentStart = 0;
    let holdsInit = false;
    for (const fragment of this.fragments) {
      if (position >= block.length) return;
      const cutBefore = this.consumed - fragmentStart;
      fragmentStart += fragment.length;
      if (fragment.range && cutBefore >= fragment.length) continue;

      const available = block.length - position;
      const length = fragment.range ? Math.min(available, fragment.length - cutBefore) : available;
      const offset = fragment.offset + cutBefore;
      const endsSegment = fragment.range ? offset + length === fragment.range.length : isLastBlock;
      const mayCarryInit = this.noteKind(fragment, holdsInit);
      holdsInit ||= fragment.type === FragmentType.Init;

      const piece = fragment.sliceFragmentInfo(offset, length, endsSegment);
      const pieceRange = byteRangeFromLength(position, length);
      this.slices.push(new MediaChunk(piece, block, pieceRange, blockRange, mayCarryInit));
      position += length;
      this.consumed += length;
    }
  }

  /**
   * Whether the piece must be appended together with an init segment. It must if it is the first media behind an init
   * segment in the same block, or if all segments of its stream contain one.
   */
  private noteKind(fragment: FragmentInfo, holdsInit: boolean): boolean {
    const isMedia = fragment.type === FragmentType.Media || fragment.type === FragmentType.Data;
    const isFirstMedia = isMedia && !this.mediaSeen;
    this.mediaSeen ||= isMedia;
    return (isFirstMedia && holdsInit) || getRepresentation(fragment).hasNoInitSegment();
  }

  takeSlices(): MediaChunk[] {
    const { slices } = this;
    this.slices = [];
    if (slices.length) this.lastDelivered = slices[slices.length - 1].info;
    return slices;
  }

  /**
   * Call if the server has sent another format than requested. Pieces that weren't taken yet are cut again, at the
   * borders of that format.
   */
  replaceFragments(fragments: readonly FragmentInfo[]): void {
    const { slices } = this;
    this.fragments = fragments;
    this.slices = [];
    this.mediaSeen = false;
    for (const slice of slices) this.consumed -= slice.range.length;
    slices.forEach(({ buffer }, i) => {
      if (buffer !== slices[i - 1]?.buffer) this.addBlock(buffer, false);
    });
  }

  getTransportBytesLeft(): number {
    return this.expectedLength - this.consumed;
  }
}
