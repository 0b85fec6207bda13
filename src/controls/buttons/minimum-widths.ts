/**
 * What goes first in a small player: each is there from this width of the player on, in pixels. Whatever isn't listed stays
 * for as long as its row has room. The first bar, `../../player/modules/first-bar.css`, goes by the same widths.
 */
export const minimumWidths = {
  previousButton: 400,
  settingsButton: 400,
  /** It stays while another screen plays. */
  remoteButton: 400,
  playlistPosition: 400,
  /** In narrower players the times make room for the volume slider. */
  timesBesideSlider: 400,
  times: 350,
  volumeSlider: 350,
  muteButton: 300,
  subtitlesButton: 300,
  shareButton: 300,
  watchLaterButton: 300,
};
