/** The numbers by which hosts, modules and ads name a player. */
export enum PlayerTypes {
  Main = 1,
  Ad = 2,
  /** Stands for a second screen while the video plays there. It isn't a player. */
  Remote = 3,
  /** The main video from another camera. */
  Camera = 4,
  /**
   * Something that is shown before a video, but is neither part of it nor an ad, such as the page of an interactive
   * video.
   */
  Interstitial = 5,
}

/** The states of the whole player. */
export enum AppStates {
  /** A video is being loaded, to be played at once or later. */
  Loading = 1,
  /** The main video waits until the viewer or the host starts it. */
  Cued = 2,
  Started = 3,
  Ready = 5,
  Remote = 6,
}

/** Whether the next video starts by itself. With `Paused`, only the next one doesn't: the videos after it do. */
export enum AutonavStates {
  Off = 1,
  On = 2,
  Paused = 3,
}
