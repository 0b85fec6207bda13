/*
 * Fills the lens and the strip from the video's storyboard each time the base class asks for a
 * drawing. The lens comes first, because its size, once known, sets the size of the strip's
 * pictures. Thumbnails are kept by frame number and only moved while they stay in sight;
 * `forgetPictures` drops them, so that the next drawing creates them anew with what has been
 * loaded since.
 */
import { formatTime } from '../../base/page/message-table';
import { SeekRange } from '../../base/values/seek-range';
import type { Storyboard } from '../../videodata/storyboard';
import type { ControlsHost } from '../controls-host';
import { DragPreview } from './drag-preview';
import { placeStoryboardFrame } from './storyboard-frame';

const LENS_SIDE = 141;
const LENS_SIDE_BIG = 211;

/**
 * A strip of small pictures that scrolls while the viewer drags the play head. A larger picture in the middle shows the
 * time to which the video will seek.
 */
export class StoryboardFilmstrip extends DragPreview {
  /**
   * Frame last chosen for the lens. NaN differs from every number, so after a reset the next valid
   * frame is drawn.
   */
  private lensFrame = Number.NaN;
  private lensSize = { width: 0, height: 0 };
  private readonly thumbnails = new Map<number, HTMLElement>();
  private readonly strip = this.namedElements['zvp-storyboard-filmstrip'];

  constructor(host: ControlsHost) {
    super(host, {
      tag: 'div',
      class: 'zvp-storyboard',
      children: [
        { tag: 'div', class: 'zvp-storyboard-filmstrip' },
        {
          tag: 'div',
          class: 'zvp-storyboard-lens',
          children: [
            { tag: 'div', class: 'zvp-storyboard-lens-thumbnail' },
            {
              tag: 'div',
              class: 'zvp-storyboard-lens-timestamp-wrapper',
              children: [{ tag: 'span', class: 'zvp-storyboard-lens-timestamp', text: '{{time}}' }],
            },
          ],
        },
      ],
    });
  }

  /** Moves the strip up by this many pixels, to make room for a higher progress bar. */
  setLift(lift: number): void {
    this.element.style.transform = lift ? `translateY(${-lift}px)` : '';
  }

  override show(): void {
    super.show();
    this.host.tooltip.setTooltipsAllowed(false);
  }

  override hide(): void {
    super.hide();
    this.host.tooltip.setTooltipsAllowed(true);
  }

  protected drawCurrent(storyboard: Storyboard): void {
    const { current, seekableStart, seekableEnd } = this.api.getProgressState();
    const frame = storyboard.levels[storyboard.getStoryboardLevelForWidth(this.lensSide)].getFrameIndexForTime(current);
    if (frame >= 0 && frame !== this.lensFrame) {
      // The frame is remembered even if its picture isn't loaded yet; `forgetPictures` makes the
      // next drawing try again.
      this.lensFrame = frame;
      this.drawLens(storyboard);
    }
    // Live streams show the distance from the seekable end: 535 of 600 gives -65.
    this.update({ time: formatTime(storyboard.isLive ? current - seekableEnd : current) });
    const fraction = new SeekRange(seekableStart, seekableEnd).getFractionInRange(current, 0);
    // Before the first lens picture, the strip's pictures would have a width of zero, by which
    // `drawStrip` would divide.
    if (this.lensSize.width) this.drawStrip(storyboard, fraction);
  }

  private get lensSide(): number {
    return this.host.isBigMode() ? LENS_SIDE_BIG : LENS_SIDE;
  }

  private drawLens(storyboard: Storyboard): void {
    const { namedElements, playerSize, lensSide } = this;
    const location = storyboard.getLoadedStoryboardFrame(this.lensFrame, lensSide);
    if (!location) return;
    this.lensSize = placeStoryboardFrame(namedElements['zvp-storyboard-lens-thumbnail'], location, lensSide, lensSide);
    const left = Math.round((playerSize.width - this.lensSize.width) / 2);
    namedElements['zvp-storyboard-lens'].style.left = `${left}px`;
  }

  /** Scrolls the strip so that this fraction of the video is in the middle. */
  private drawStrip(storyboard: Storyboard, fraction: number): void {
    const [level] = storyboard.levels;
    const start = level.getMinFrameIndex();
    const width = Math.round(this.lensSize.width / 2);
    const height = Math.round(this.lensSize.height / 2);
    // Half the player's width is subtracted to put the sought time in the middle. With 100 frames
    // of 69 pixels, a fraction of 0.5 and a player 640 wide, this is 3450 - 320 = 3130. Near the
    // start it is negative, and the strip begins to the right of the player's left edge.
    const scroll = Math.round(width * (level.getMaxFrameIndex() - start + 1) * fraction - this.playerSize.width / 2);
    // In the same example, with `start` at 0, frames 45 to 54 are at least partly in sight.
    const first = start + Math.max(0, Math.floor(scroll / width));
    const last = Math.min(level.getMaxFrameIndex(), start + Math.floor((scroll + this.playerSize.width) / width));

    for (const frame of this.thumbnails.keys()) {
      if (frame < first || frame > last) this.dropThumbnail(frame);
    }
    for (let frame = first; frame <= last; frame++) {
      let thumbnail = this.thumbnails.get(frame);
      if (!thumbnail) {
        thumbnail = this.strip.appendChild(document.createElement('div'));
        thumbnail.className = 'zvp-storyboard-thumbnail';
        const location = storyboard.getLoadedStoryboardFrame(frame, width);
        if (location) placeStoryboardFrame(thumbnail, location, width, height, true);
        this.thumbnails.set(frame, thumbnail);
      }
      // Kept thumbnails move too, since `scroll` can change while the set of frames stays the
      // same. Frame 50 lands at 3450 - 3130 = 320.
      thumbnail.style.transform = `translateX(${(frame - start) * width - scroll}px)`;
    }
  }

  private dropThumbnail(frame: number): void {
    this.strip.removeChild(this.thumbnails.get(frame)!);
    this.thumbnails.delete(frame);
  }

  protected forgetPictures(): void {
    this.lensFrame = Number.NaN;
    for (const frame of this.thumbnails.keys()) this.dropThumbnail(frame);
  }

  protected prefetch(storyboard: Storyboard): void {
    // Asks for the lens's size, which is larger than the strip needs, since any of these moments
    // may come into the lens next.
    for (const frame of this.thumbnails.keys()) storyboard.prefetchStoryboardSheets(frame, this.lensSide);
  }
}
