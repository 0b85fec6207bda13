/*
 * Checks where `Markers` puts its elements and which of them it shows or removes, using a real
 * `ProgressBarGeometry` and plain `div` lists.
 */
import { expect, test } from 'vitest';
import { SeekRange } from '../../base/values/seek-range';
import { CueRange } from '../../player/cues/cue-range';
import { Markers } from './markers';
import { ProgressBarGeometry } from './progress-bar-geometry';

const makeList = () => document.createElement('div');

function createMarkers() {
  const lists = { chapters: makeList(), ads: makeList(), icons: makeList() };
  const geometry = new ProgressBarGeometry();
  // One second, one pixel and one percent of the bar are the same here, so the expected numbers
  // can be read as times.
  geometry.visibleWidth = 100;
  geometry.range = new SeekRange(0, 100);
  const markers = new Markers(lists);
  const layout = () => markers.layout(geometry);
  return { markers, layout, lists, geometry };
}

test('each kind of marker has its own width', () => {
  const { markers, layout, lists } = createMarkers();
  const add = (style: string, start: number, end: number) =>
    markers.add([new CueRange(start * 1000, end * 1000, { id: `${style}${start}`, style, visible: true })]);
  add('zvp-chapter-marker', 50, 50);
  add('zvp-ad-progress', 20, 40);
  add('zvp-ad-progress', 100, 100);
  add('zvp-time-marker', 60, 90);
  layout();
  const places = [...lists.chapters.children, ...lists.ads.children].map((marker) => {
    const { left, width } = (marker as HTMLElement).style;
    return [left, width].map(Number.parseFloat);
  });
  // The chapter is centred on its time: 47.5, rounded to 48. An ad is 6 pixels wide however long
  // its range is, and moves left to 94 at the bar's end. The time marker spans its whole range.
  expect(places.map((place) => place.map(Math.round))).toEqual([
    [48, 5],
    [20, 6],
    [94, 6],
    [60, 30],
  ]);
});

test('icons that would cover each other are hidden, also those out of sight', () => {
  const { markers, layout, lists, geometry } = createMarkers();
  const options = { visible: true, style: 'zvp-chapter-marker', icons: ['https://i.zuvioimages.com/a.png'] };
  const ranges = [70, 0, 23, 24].map(
    (start) => new CueRange(start * 1000, start * 1000, { ...options, id: `${start}` }),
  );
  markers.add(ranges);
  const getShown = () => {
    layout();
    const groups = [...lists.icons.children] as HTMLElement[];
    return ranges.filter((_, i) => groups[i].style.display !== 'none').map(({ id }) => id);
  };
  // Icons need a distance of 24 pixels: 23 is too close to 0, and once hidden it doesn't count for
  // 24.
  expect(getShown()).toEqual(['70', '0', '24']);
  geometry.zoomFactor = 2;
  // Zoomed, 23 is 46 pixels from 0 and has room, 24 follows it by only 2, and 70 lies beyond the
  // visible 100.
  expect(getShown()).toEqual(['0', '23']);
});

test('only the range that a marker stands for takes it away', () => {
  const { markers, lists } = createMarkers();
  const [old, current] = [1, 2].map((start) => new CueRange(start, start, { id: 'a', visible: true }));
  markers.add([old]);
  markers.remove([old]);
  markers.add([current]);
  // `old` has the same id as the marker now shown but is another object, so this must do nothing.
  markers.remove([old]);
  expect(lists.ads.children).toHaveLength(1);
});
