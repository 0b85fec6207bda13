/** A group of frames that only decode together: it begins with a key frame. Times are seconds. */
export interface FrameGroup {
  start: number;
  end: number;
  /** Height of the picture; 0 for sound. */
  height: number;
  /** Number of the segment to which it belongs. */
  segment: number;
  /** End of the older media that this group has replaced in part. Browsers report no hole from `end` up to there. */
  reach?: number;
}

export interface Span {
  start: number;
  end: number;
}

/** Two groups that are this close to each other are played without a pause. */
const JOIN_SECONDS = 0.1;
/** Browsers decode frames this many seconds ahead. Newer frames replace only those behind them. */
const DECODED_SECONDS = 0.3;

/** The media in a source buffer. Replaces old frames as browsers do: with a key frame, all that depend on it go. */
export class BufferedFrames {
  groups: FrameGroup[] = [];
  /**
   * The rest of a group that is being played although newer frames have replaced it: these are decoded only after it.
   */
  private decoding: FrameGroup | undefined;
  private growing: FrameGroup | undefined;

  /** Adds frames. `isKey`: whether they begin a new group. `playedTime`: where the element plays now. */
  add({ start, end, height, segment }: FrameGroup, isKey: boolean, playedTime: number): void {
    const isNew = isKey || !this.growing || Math.abs(this.growing.end - start) > JOIN_SECONDS;
    // Frames without their key frame can't be decoded.
    if (isNew && !isKey && height) return;
    const group = isNew ? { start, end: start, height, segment } : this.growing!;
    this.replace(group, end, playedTime);
    group.end = end;
    if (isNew) this.groups.push(group);
    this.groups.sort((a, b) => a.start - b.start);
    this.growing = group;
  }

  private replace(group: FrameGroup, end: number, playedTime: number): void {
    const from = group.end;
    for (const old of [...this.groups]) {
      if (old === group || old.end <= from + 0.001 || old.start >= end - 0.001) continue;
      const isPlayed = old.start <= playedTime && playedTime < old.end && from < playedTime + DECODED_SECONDS;
      if (isPlayed && old.height && !this.decoding) this.decoding = { ...old };
      const rest = old.height ? [] : [{ ...old, start: end }].filter((part) => part.end > part.start);
      this.groups.splice(this.groups.indexOf(old), 1, ...rest);
      if (old.start < from) this.groups.push({ ...old, end: from });
      if (old.height) group.reach = Math.max(group.reach ?? 0, old.reach ?? 0, old.end);
    }
  }

  /** The next frames belong to another segment. */
  endGroup(): void {
    this.growing = undefined;
  }

  remove(start: number, end: number): void {
    this.growing = undefined;
    this.groups = this.groups.flatMap((group) => {
      if (group.end <= start || group.start >= end) return [group];
      const before = group.start < start ? [{ ...group, end: start, reach: undefined }] : [];
      const after = !group.height && group.end > end ? [{ ...group, start: end }] : [];
      return [...before, ...after];
    });
  }

  forgetDecoded(): void {
    this.decoding = undefined;
  }

  /** Returns the frames that are shown at this time. Undefined if there are none yet. */
  findShown(time: number): FrameGroup | undefined {
    if (this.decoding && time < this.decoding.end) return this.decoding;
    const group = this.groups.find(({ start, end }) => start <= time + JOIN_SECONDS && time < end);
    // Browsers go on with the next key frame. Until then, the last picture stays.
    const isPastKey = this.decoding && group && group.start < this.decoding.end;
    if (this.decoding && !isPastKey) this.decoding = undefined;
    return isPastKey ? this.decoding : group;
  }

  /** Whether a picture follows at some later time. */
  hasAfter(time: number): boolean {
    return this.groups.some(({ start }) => start > time);
  }

  getSpans(): Span[] {
    const spans: Span[] = [];
    let reach = Number.NEGATIVE_INFINITY;
    for (const group of this.groups) {
      const { start, end } = group;
      const last = spans[spans.length - 1];
      if (last && start <= Math.max(last.end, reach) + JOIN_SECONDS) last.end = Math.max(last.end, end);
      else spans.push({ start, end });
      reach = group.reach ?? Number.NEGATIVE_INFINITY;
    }
    return spans;
  }
}
