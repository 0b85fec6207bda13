/** How much of an element was visible at one moment. */
export interface ExposureState {
  /** The visible share of the element, from 0 to 1. */
  exposure: number;
  /** Whether the page was hidden at that moment. */
  hidden: boolean;
  /** 1 if the page was in the background, 0 if not, -1 if the browser doesn't report it. */
  background: -1 | 0 | 1;
  /** The share of the whole screen that the visible part fills. */
  screenShare: number;
}

export interface VideoExposureState extends ExposureState {
  fullscreen: boolean;
  /** From 0 to 1. */
  volume?: number;
  paused: boolean;
  /** The playback position in milliseconds, -1 if not known. */
  mediaTime: number;
}

const VISIBLE_EXPOSURE = 0.5;
const AUDIBLE_VOLUME = 0.1;

export const isVisible = ({ exposure }: ExposureState) => exposure >= VISIBLE_EXPOSURE;
export const isAudibleVolume = (volume: number | undefined) => volume !== undefined && volume >= AUDIBLE_VOLUME;
export const isAudible = ({ volume }: VideoExposureState) => isAudibleVolume(volume);
