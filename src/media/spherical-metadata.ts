/** The mesh onto which a spherical video is projected. Angles are degrees. */
export class SphericalMetadata {
  readonly pitch: number;
  readonly yaw: number;
  readonly roll: number;
  /**
   * How the pictures for both eyes are arranged. 0: there is only one picture, 1: side by side, 2: one above the other,
   * 255: custom.
   */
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
