/**
 * Layers of the player's child elements, from back to front. Within a layer, newer elements are in front. Style sheets
 * move some elements to other places, above all `../../controls/frame/frame.css`.
 */
export enum Layer {
  Picture = 0,
  TopBar = 1,
  UnmuteButton = 2,
  MoreVideos = 3,
  /** Most elements over the picture, such as captions and notices. */
  Overlay = 4,
  /** Elements along an edge or in the place of the control bars: lists, the share panel, the cards. */
  Panel = 5,
  SettingsMenu = 6,
  Watermark = 7,
  BottomBar = 8,
  ContextMenu = 9,
}
