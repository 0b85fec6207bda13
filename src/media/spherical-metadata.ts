/** The mesh onto which a spherical video is projected. Angles are degrees. */
export class SphericalMetadata {
  readonly pitch: number;
  readonly yaw: number;
  readonly roll: number;
  /** 0 mono, 1 left-right, 2 top-bottom, 255 custom. */
  readonly stereoMode: number;

  constructor(
    stereoMode: number | undefined,
    pitch: number | undefined,
    yaw: number | undefined,
    roll: number | undefined,
    /** The mesh itself, as a view of the original data. */
    readonly projectionData: DataView,
  ) {
    this.stereoMode = stereoMode || 0;
    this.pitch = pitch || 0;
    this.yaw = yaw || 0;
    this.roll = roll || 0;
  }
}
