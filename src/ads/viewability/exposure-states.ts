/** How an element was seen at one moment. */
export interface ExposureState {
  /** The part of it that shows, from 0 to 1. */
  exposure: number;
  /** Looked at while the page was hidden. */
  hidden: boolean;
  /** Whether the page was in the background; -1 where the browser doesn't tell. */
  background: -1 | 0 | 1;
  /** What shows of it, as a part of the whole screen. */
  screenShare: number;
}

export interface VideoExposureState extends ExposureState {
  fullscreen: boolean;
  /** From 0 to 1. */
  volume?: number;
  paused: boolean;
  /** Milliseconds, -1 if not known. */
  mediaTime: number;
}

const VISIBLE_EXPOSURE = 0.5;
const AUDIBLE_VOLUME = 0.1;

export const isVisible = ({ exposure }: ExposureState) => exposure >= VISIBLE_EXPOSURE;
export const isAudibleVolume = (volume: number | undefined) => volume !== undefined && volume >= AUDIBLE_VOLUME;
export const isAudible = ({ volume }: VideoExposureState) => isAudibleVolume(volume);
