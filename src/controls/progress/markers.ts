import type { SeekRange } from '../../base/values/seek-range';
import { type CueRange, compareCueRanges } from '../../player/cues/cue-range';
import type { ProgressBarGeometry } from './progress-bar-geometry';

const CHAPTER = 'zvp-chapter-marker';
const AD = 'zvp-ad-progress';
const TIME = 'zvp-time-marker';
/** An icon is hidden if it is closer than this to the previous one, in pixels: they would overlap. */
const MIN_ICON_DISTANCE = 24;

interface Marker {
  range: CueRange;
  element: HTMLElement;
  icons: HTMLElement | null;
}

/** The parent elements of the markers on the bar, and of the icons above it. */
interface MarkerLists {
  chapters: HTMLElement;
  /** Parent of all markers that aren't chapters, such as those of ads. Null if the player doesn't show them. */
  ads: HTMLElement | null;
  icons: HTMLElement;
}

/**
 * Marks times on the progress bar, such as chapters and ads. Each marker belongs to a cue range: a part of the video at
 * whose start and end the player fires events.
 */
export class Markers {
  private readonly markers = new Map<string, Marker>();

  constructor(private readonly lists: MarkerLists) {}

  /** Adds markers for new ranges, and removes the markers of ranges that have become invisible. */
  add(ranges: readonly CueRange[]): void {
    for (const range of ranges) {
      if (!range.visible) this.removeRange(range);
      else if (!this.markers.has(range.id)) this.markers.set(range.id, this.createMarker(range));
    }
  }

  remove(ranges: readonly CueRange[]): void {
    for (const range of ranges) this.removeRange(range);
  }

  layout(geometry: ProgressBarGeometry): void {
    const markers = [...this.markers.values()].sort((a, b) => compareCueRanges(a.range, b.range));
    let lastIconX = Number.NEGATIVE_INFINITY;
    for (const { range: cueRange, element, icons } of markers) {
      const markerWidth = getCueRangeMarkerWidth(cueRange, geometry.bigMode) / geometry.scaledWidth;
      const [from, to] = getMarkerEnds(cueRange, geometry.range, markerWidth);
      const { left, width } = geometry.getSpan(from, to);
      element.style.left = `${left}px`;
      element.style.width = `${width}px`;
      if (!icons) continue;
      const x = geometry.getPosition(from);
      const hasRoom = x >= lastIconX + MIN_ICON_DISTANCE && x <= geometry.visibleWidth && to >= 0;
      icons.style.display = hasRoom ? '' : 'none';
      icons.style.left = `${left}px`;
      if (hasRoom) lastIconX = x;
    }
  }

  private createMarker(range: CueRange): Marker {
    const { style, tooltip, color } = range;
    const { ads, chapters } = this.lists;
    const isChapter = style === CHAPTER;
    const element = document.createElement('div');
    element.className = style;
    if (color) element.style.backgroundColor = color;
    if (isChapter || tooltip) setMarkerData(element, range);
    (isChapter ? chapters : ads)?.appendChild(element);
    return { range, element, icons: range.icons ? this.createIcons(range, range.icons) : null };
  }

  private createIcons(range: CueRange, urls: readonly string[]): HTMLElement {
    const group = document.createElement('div');
    group.className = 'zvp-marker-icon';
    for (const url of urls) {
      const image = new Image();
      image.alt = '';
      image.src = url;
      setMarkerData(image, range);
      group.appendChild(image);
    }
    return this.lists.icons.appendChild(group);
  }

  /** Removes a range's marker, unless another range with the same id has replaced it. */
  private removeRange(range: CueRange): void {
    const marker = this.markers.get(range.id);
    if (marker?.range !== range) return;
    this.markers.delete(range.id);
    marker.element.parentNode?.removeChild(marker.element);
    marker.icons?.parentNode?.removeChild(marker.icons);
  }
}

/** Sets the attributes that the progress bar reads when the pointer is over the marker: its time and its tooltip. */
function setMarkerData(element: HTMLElement, { start, tooltip }: CueRange): void {
  element.setAttribute('data-position', String(start / 1000));
  if (tooltip) element.setAttribute('data-tooltip', String(tooltip));
}

/** Returns the marker's width in pixels, or Infinity for markers that are as long as their range. */
function getCueRangeMarkerWidth({ style }: CueRange, bigMode: boolean): number {
  if (style === CHAPTER) return bigMode ? 8 : 5;
  if (style === TIME) return Number.POSITIVE_INFINITY;
  return style === AD ? 6 : 0;
}

/**
 * Returns where the marker begins and ends, as fractions of the bar. With an infinite `width`, the marker is as long as
 * its range.
 */
function getMarkerEnds(cueRange: CueRange, range: SeekRange, width: number): [from: number, to: number] {
  const start = range.getFractionInRange(cueRange.start / 1000, 0);
  if (cueRange.style === CHAPTER) return [start - width / 2, start + width / 2];
  const end = range.getFractionInRange(cueRange.end / 1000, 1);
  if (!Number.isFinite(width)) return [start, end];
  const from = Math.max(0, Math.min(start, end - width));
  return [from, Math.min(end, from + width)];
}
