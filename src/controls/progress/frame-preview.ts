import { type PlayerState, StateFlag } from '../../player/state/player-state';
import type { Storyboard } from '../../videodata/storyboard';
import type { ControlsHost } from '../controls-host';
import { DragPreview } from './drag-preview';
import { placeStoryboardFrame } from './storyboard-frame';

/** Covers the video with a still picture of the time to which the viewer drags. */
export class StoryboardFramePreview extends DragPreview {
  private shownFrame = Number.NaN;

  constructor(host: ControlsHost) {
    super(host, {
      tag: 'div',
      class: 'zvp-storyboard-framepreview',
      children: [{ tag: 'div', class: 'zvp-storyboard-framepreview-img' }],
    });
  }

  /**
   * Returns true while the video is still seeking after the drag: the preview stays until the video itself shows the
   * new time.
   */
  protected override outlastsDrag(state: PlayerState): boolean {
    return state.hasStateFlag(StateFlag.Seeking | StateFlag.Buffering);
  }

  protected drawCurrent(storyboard: Storyboard): void {
    const { width, height } = this.playerSize;
    const frame = storyboard.levels[storyboard.getStoryboardLevelForWidth(width)].getFrameIndexForTime(
      this.api.getCurrentTime(),
    );
    if (frame < 0 || frame === this.shownFrame) return;
    this.shownFrame = frame;
    const location = storyboard.getLoadedStoryboardFrame(frame, width);
    const image = this.namedElements['zvp-storyboard-framepreview-img'];
    if (location) placeStoryboardFrame(image, location, width, height, true);
  }

  protected forgetPictures(): void {
    this.shownFrame = Number.NaN;
  }

  protected prefetch(storyboard: Storyboard): void {
    if (this.shownFrame >= 0) storyboard.prefetchStoryboardSheets(this.shownFrame, this.playerSize.width);
  }
}
