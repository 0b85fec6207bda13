/**
 * The player's width, in pixels, from which on each of these is shown. Anything else is shown as long as its row has
 * room. `FirstBar` uses the same widths, in `../../player/modules/first-bar.css`.
 */
export const minimumWidths = {
  previousButton: 400,
  settingsButton: 400,
  /** While another screen plays, this button is shown at any width. */
  remoteButton: 400,
  playlistPosition: 400,
  /** In narrower players, the times are hidden while the volume slider is open. */
  timesBesideSlider: 400,
  times: 350,
  volumeSlider: 350,
  muteButton: 300,
  subtitlesButton: 300,
  shareButton: 300,
  watchLaterButton: 300,
};
