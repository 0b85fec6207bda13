/**
 * Where the children of the player's element lie, from back to front: whatever comes to a layer lies in front of what it
 * has already. The style sheets move some to other places, first of all `../../controls/frame/frame.css`.
 */
export enum Layer {
  Picture = 0,
  TopBar = 1,
  UnmuteButton = 2,
  MoreVideos = 3,
  /** Most of what lies over the picture, as captions and notices do. */
  Overlay = 4,
  /** Along an edge, or in the place of the bars: lists, the share panel, the cards. */
  Panel = 5,
  SettingsMenu = 6,
  Watermark = 7,
  BottomBar = 8,
  ContextMenu = 9,
}
