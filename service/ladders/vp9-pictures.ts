/**
 * Key frames of a grey picture, in base64. Made with
 * `ffmpeg -f lavfi -i color=gray:s=256x144 -frames:v 1 -pix_fmt yuv420p -c:v libvpx-vp9 -cpu-used 0 -deadline best -crf 40
 * -b:v 0 -tile-columns 0 -frame-parallel 0 key-frame.ivf`.
 */
const keyFrames: Record<string, string> = {
  '256x144': 'gkmDQgAP8Aj0ADgkHBiMAAAwYAAAaz0HXVleeQoHoYWA',
  '426x240': 'gkmDQgAakA70ADgkHBiMAAAwYAAAaz0HXVlfe4Od5AfNOKRfoAA=',
  '640x360': 'gkmDQgAn8BZ0ADgkHBiMAAAoYPov0ABrPQdc/p48h/eHFvvDi33hxb7w4t94cNAA',
  '854x480': 'gkmDQgA1UB30ADgkHBiMAAAoYPov0ABrPQdc/p48eT3wYaJE6PA0SJN2Xw0SM+ZhokTo8DRIk3ZfDRI0NnA2eiYNnomCUA==',
  '1280x720':
    'gkmDQgBP8Cz0ADgkHBiMAAAwYPov/DgAaz0HXPKiPHjx4+ASVSpUqn0SlUqVKscSpVKlSuKkqVSpUvclKpUqVY4lSqVKlcVJUqlSpe5KVSpUqxxKlUqVK4qSpVKlSuICCCCEEEEEIIIIIQQQQQA=',
  '1920x1080':
    'gkmDQgB38EN0ADgkHBiMAAAwYPov/DgAaz0HXPKiPHjx48ePHmMSpVKlSqVKlcVJUqlSpVKlS9yUqlSpVKlSrHEqVSpUqlSpXFSVKpUqVSpUvclKpUqVSpUqxxKlUqVKpUqVxUlSqVKlUqVL3JSqVKlUqVKscSpVKlSqVKlcVJUqlSpVKlS9yUqlSpVKlSrHEqVSpUqlSpXFSVKpUqVSpUvclKpUqVSpUqxxKlUqVKpUqVSA',
  '2560x1440':
    'gkmDQgCf8Fn0ADgkHBiMAAAwYPov/DgAaz0HXPKiPHjx48ePHjx48h8lKlUqVKpUqVSpVCyVKpUqVSpUqlSpXFSVKpUqVSpUqlSpe5KVSpUqlSpVKlSrHEqVSpUqlSpVKlSuKkqVSpUqlSpVKlS9yUqlSpVKlSqVKlWOJUqlSpVKlSqVKlcVJUqlSpVKlSqVKl7kpVKlSqVKlUqVKscSpVKlSqVKlUqVK4qSpVKlSqVKlUqVL3JSqVKlUqVKpUqVY4lSqVKlUqVKpUqVxUlSqVKlUqVKpUqXuSlUqVKpUqVSpUqxxKlUqVKpUqVSpUripKlUqVKpUqVSpUvclKpUqVSpUqlSpVjiVKpUqVSpUqlSpXFSVKpUqVSpUqlSpif+QP+9vWk5A/7u9ZyB/3d6zkD/u71nIH/dkA==',
  '3840x2160':
    'gkmDQgDv8Ib0ADgkHBiMAAAwYPov/DgAaz0HXPKiPHjx48ePHjx48ePHjx48eYxKlUqVKpUqVSpUqlSpVKlSuKkqVSpUqlSpVKlSqVKlUqVL3JSqVKlUqVKpUqVSpUqlSpVjiVKpUqVSpUqlSpVKlSqVKlcVJUqlSpVKlSqVKlUqVKpUqXuSlUqVKpUqVSpUqlSpVKlSrHEqVSpUqlSpVKlSqVKlUqVK4qSpVKlSqVKlUqVKpUqVSpUvclKpUqVSpUqlSpVKlSqVKlWOJUqlSpVKlSqVKlUqVKpUqVxUlSqVKlUqVKpUqVSpUqlSpe5KVSpUqlSpVKlSqVKlUqVKscSpVKlSqVKlUqVKpUqVSpUripKlUqVKpUqVSpUqlSpVKlS9yUqlSpVKlSqVKlUqVKpUqVY4lSqVKlUqVKpUqVSpUqlSpXFSVKpUqVSpUqlSpVKlSqVKl7kpVKlSqVKlUqVKpUqVSpUqxxKlUqVKpUqVSpUqlSpVKlSuKkqVSpUqlSpVKlSqVKlUqVL3JSqVKlUqVKpUqVSpUqlSpVjiVKpUqVSpUqlSpVKlSqVKlcVJUqlSpVKlSqVKlUqVKpUqXuSlUqVKpUqVSpUqlSpVKlSrHEqVSpUqlSpVKlSqVKlUqVK4qSpVKlSqVKlUqVKpUqVSpUvclKpUqVSpUqlSpVKlSqVKlWOJUqlSpVKlSqVKlUqVKpUqVxUlSqVKlUqVKpUqVSpUqlSpe5KVSpUqlSpVKlSqVKlUqVKscSpVKlSqVKlUqVKpUqVSpUripKlUqVKpUqVSpUqlSpVKlS9yUqlSpVKlSqVKlUqVKpUqVSg=',
};

/** A frame that shows the previous picture again. */
export const repeatFrame = Buffer.from([0x88]);

/**
 * The size is written as width, "x" and height, the way makeCluster builds it: a rung 1280 wide
 * and 720 high asks for '1280x720'. The table holds eight sizes, so a rung of another size needs
 * an entry there first. Since makeCluster copies the frame into a block of fixed length, a new
 * entry must also fit into its rung's `keyFrameBytes`, less the 9 bytes that precede the frame's
 * data.
 */
export function getKeyFrame(size: string): Buffer {
  // The exclamation mark only quiets the compiler. For a size outside the table the lookup gives
  // undefined, and Buffer.from then throws a TypeError instead of returning an empty picture. Each
  // call decodes the text into a new buffer, so changing the result doesn't affect later calls.
  // `repeatFrame`, in contrast, is one buffer shared by its users.
  return Buffer.from(keyFrames[size]!, 'base64');
}
