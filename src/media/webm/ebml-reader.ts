/** The ids of WebM elements, as they stand in the file. */
export enum WebmId {
  EbmlHeader = 0x1a45dfa3,
  Segment = 0x18538067,
  Info = 0x1549a966,
  TimecodeScale = 0x2ad7b1,
  ScaleDivisor = 0x2ad7b2,
  Duration = 0x4489,
  Tracks = 0x1654ae6b,
  TrackEntry = 0xae,
  Video = 0xe0,
  StereoMode = 0x53b8,
  Colour = 0x55b0,
  MatrixCoefficients = 0x55b1,
  Projection = 0x7670,
  ProjectionType = 0x7671,
  ProjectionPrivate = 0x7672,
  ProjectionPoseYaw = 0x7673,
  ProjectionPosePitch = 0x7674,
  ProjectionPoseRoll = 0x7675,
  Cues = 0x1c53bb6b,
  CuePoint = 0xbb,
  CueTime = 0xb3,
  CueTrackPositions = 0xb7,
  CueClusterPosition = 0xf1,
  Cluster = 0x1f43b675,
  Timecode = 0xe7,
  BlockGroup = 0xa0,
  Block = 0xa1,
  BlockDuration = 0x9b,
  Tags = 0x1254c367,
  Tag = 0x7373,
  SimpleTag = 0x67c8,
  TagString = 0x4487,
  Void = 0xec,
}

/** How many nanoseconds a unit of time has, if the file doesn't say. */
export const DEFAULT_TIMECODE_SCALE = 1_000_000;

/** Reads WebM elements from a view without copying them. Reading outside the view throws a RangeError. */
export class EbmlReader {
  position = 0;

  /** `baseOffset` is where `view` starts in the view of the outermost reader. */
  constructor(
    readonly view: DataView,
    readonly baseOffset = 0,
  ) {}

  isAtEnd(): boolean {
    return this.position >= this.view.byteLength;
  }

  readByte(): number {
    return this.view.getUint8(this.position++);
  }

  /** Returns a view of the next bytes, and moves behind them. */
  readBytes(byteCount: number): DataView {
    if (byteCount > this.view.byteLength - this.position) throw new RangeError('Element exceeds the data');
    const bytes = new DataView(this.view.buffer, this.view.byteOffset + this.position, byteCount);
    this.position += byteCount;
    return bytes;
  }

  /**
   * Reads a number of variable length. Its highest set bit marks the length: that bit belongs to an id, but not to a
   * size.
   */
  readVint(stripMarker: boolean): number {
    let value = this.readByte();
    if (value === 1) return this.readUint(7);
    let marker = 0x80;
    for (let i = 0; i < 6 && value < marker; i++) {
      value = value * 256 + this.readByte();
      marker *= 128;
    }
    return stripMarker ? value - marker : value;
  }

  readUintElement(): number {
    return this.readUint(this.readVint(true));
  }

  readFloatElement(): number {
    const size = this.readVint(true);
    const start = this.position;
    this.position += size;
    if (size === 4) return this.view.getFloat32(start);
    return size === 8 ? this.view.getFloat64(start) : 0;
  }

  skipElement(): void {
    const size = this.readVint(true);
    this.position += size;
  }

  /** Returns a reader for the element's content. If the data is cut short, that reader also ends there. */
  enterElement(): EbmlReader {
    const size = this.readVint(true);
    const start = this.position;
    this.position += size;
    const available = Math.max(0, Math.min(size, this.view.byteLength - start));
    return new EbmlReader(
      new DataView(this.view.buffer, this.view.byteOffset + start, available),
      this.baseOffset + start,
    );
  }

  /**
   * Goes to the next element with this id at the same level. Stops after the id or, with `rewind`, before it. Returns
   * false if there is none.
   */
  findElement(id: WebmId, rewind = false): boolean {
    while (!this.isAtEnd()) {
      const start = this.position;
      if (this.readVint(false) === id) {
        if (rewind) this.position = start;
        return true;
      }
      this.skipElement();
    }
    return false;
  }

  /** Goes to a nested element. Each id is searched inside the element before it. Returns false if one is missing. */
  findElementPath(...ids: WebmId[]): boolean {
    return ids.every((id, depth) => {
      if (depth > 0) this.readVint(true);
      return this.findElement(id);
    });
  }

  /** Whether the data is the beginning of a WebM file, not a later part. */
  isWebmHeaderStart(): boolean {
    try {
      return (
        this.lookFromStart(() => this.findElement(WebmId.EbmlHeader)) &&
        this.lookFromStart(() => this.findElement(WebmId.Segment))
      );
    } catch {
      // The data has ended inside the header of an element.
      return false;
    }
  }

  enterSegmentIfHeader(): boolean {
    if (!this.isWebmHeaderStart()) return true;
    if (!this.findElement(WebmId.Segment)) return false;
    this.readVint(true);
    return true;
  }

  /** Goes to the first element inside the first cluster. Returns false if there is no cluster. */
  enterFirstCluster(): boolean {
    if (!this.enterSegmentIfHeader() || !this.findElement(WebmId.Cluster)) return false;
    this.readVint(true);
    return true;
  }

  getTimecodeScale(): number {
    return this.lookFromStart(() =>
      this.findElementPath(WebmId.Segment, WebmId.Info, WebmId.TimecodeScale)
        ? this.readUintElement()
        : DEFAULT_TIMECODE_SCALE,
    );
  }

  /**
   * Returns the seconds from the start of the first cluster to the end of its first block group. NaN if there is none.
   */
  getWebmBlockDuration(timecodeScale: number): number {
    return this.lookFromStart(() => {
      if (!this.enterFirstCluster() || !this.findElement(WebmId.BlockGroup)) return Number.NaN;
      const group = this.enterElement();
      if (!group.findElement(WebmId.Block)) return Number.NaN;
      const block = group.enterElement();
      block.readByte();
      const relativeTimecode = block.readUint(2);
      group.position = 0;
      if (!group.findElement(WebmId.BlockDuration)) return Number.NaN;
      return ((relativeTimecode + group.readUintElement()) * timecodeScale) / 1e9;
    });
  }

  private readUint(byteCount: number): number {
    let value = 0;
    for (let i = 0; i < byteCount; i++) value = value * 256 + this.readByte();
    return value;
  }

  private lookFromStart<T>(look: () => T): T {
    const { position } = this;
    this.position = 0;
    try {
      return look();
    } finally {
      this.position = position;
    }
  }
}
