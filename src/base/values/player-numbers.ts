/** Numbers under which hosts, modules and ads know the players. */
export enum PlayerTypes {
  Main = 1,
  Ad = 2,
  /** No player: what presents while playback runs on a second screen. */
  Remote = 3,
  /** The main video from another camera. */
  Camera = 4,
  /** What stands before a video and belongs to neither the video nor its ads, such as the page of an interactive one. */
  Interstitial = 5,
}

/** What the player as a whole is at. */
export enum AppStates {
  /** A video is being loaded or cued. */
  Loading = 1,
  /** The main video waits for play. */
  Cued = 2,
  Started = 3,
  Ready = 5,
  Remote = 6,
}

/** Whether the next video starts by itself. `Paused`: not this time. */
export enum AutonavStates {
  Off = 1,
  On = 2,
  Paused = 3,
}
