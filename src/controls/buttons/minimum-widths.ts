/**
 * The smallest width of the player, in pixels, at which each of these controls is shown. Any other control is shown as
 * long as its row has room. `FirstBar` uses the same widths, in `../../player/modules/first-bar.css`.
 */
export const minimumWidths = {
  previousButton: 400,
  settingsButton: 400,
  /** While the video plays on another screen, this button is shown at any width. */
  remoteButton: 400,
  playlistPosition: 400,
  /** In players narrower than this, the times are hidden while the volume slider is open. */
  timesBesideSlider: 400,
  times: 350,
  volumeSlider: 350,
  muteButton: 300,
  subtitlesButton: 300,
  shareButton: 300,
  watchLaterButton: 300,
};
