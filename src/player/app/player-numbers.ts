/** Numbers under which hosts and modules know the players. */
export const PlayerTypes = {
  Main: 1,
  Ad: 2,
  /** No player: what presents while playback runs on a second screen. */
  Remote: 3,
  /** The main video from another camera. */
  Camera: 4,
} as const;

/** The numbers of `AppState`. */
export const AppStates = {
  /** A video is being loaded or cued. */
  Loading: 1,
  /** The main video waits for play. */
  Cued: 2,
  Started: 3,
  Ready: 5,
  Remote: 6,
} as const;

/** Whether the next video starts by itself. `Paused`: not this time. */
export const AutonavStates = { Off: 1, On: 2, Paused: 3 } as const;
