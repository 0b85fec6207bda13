import { afterEach, expect, test, vi } from 'vitest';
import { SegmentRecord } from '../media/segments/segment-index';
import { SegmentListIndex } from '../media/segments/segment-list-index';
import { LiveStoryboard, Storyboard } from './storyboard';
import { getThumbnailsFromArgs, getThumbnailsFromResponse } from './thumbnails';

const template = 'https://i.zuvioimages.com/sb/$N/$L/$M.jpg';

afterEach(() => vi.unstubAllGlobals());

test('keeps the levels that are worth showing, with their own numbers', () => {
  const layout = `${template}|80#45#100#10#10#0#default#|160#90#100#5#5#0#M$M#sig|320#180#100#3#3#0#L#`;
  const { levels } = new Storyboard(layout, 100);
  expect(levels.map(({ level, width }) => [level, width])).toEqual([[1, 160]]);
  expect(levels[0].getSheetUrl(2)).toMatch(/:\/\/i\.zuvioimages\.com\/sb\/M2\/1\/\$M\.jpg\?sigh=sig$/);
  expect([-5, 49.6, 500].map((seconds) => levels[0].getFrameIndexForTime(seconds))).toEqual([0, 50, 99]);
});

test.each([
  ['95#10#10', 94, { column: 4, row: 9, columns: 10, rows: 10 }],
  ['92#5#5', 91, { column: 1, row: 3, columns: 5, rows: 4 }],
  ['91#3#3', 90, { column: 0, row: 0, columns: 1, rows: 1, width: 80, height: 45 }],
])('frames#columns#rows %s: frame %i', (grid, frame, place) => {
  const storyboard = new Storyboard(`${template}|80#45#${grid}#0#M#`, 100);
  expect(storyboard.levels[0].locateStoryboardFrame(frame)).toMatchObject(place);
});

test('loads one sheet at a time, the smallest first, and goes on after a failure', () => {
  const images: { src: string; onload(): void; onerror(): void }[] = [];
  vi.stubGlobal('Image', function FakeImage(this: (typeof images)[0]) {
    images.push(this);
  });
  const storyboard = new Storyboard(`${template}|80#45#30#5#5#0#S#|160#90#30#2#2#0#M#`, 100);
  const loaded = vi.fn();
  storyboard.subscribe('l', loaded);
  const sheets = () => images.map(({ src }) => src.split('/sb/')[1]);

  storyboard.prefetchStoryboardSheets(27, 160);
  storyboard.prefetchStoryboardSheets(27, 160);
  expect(sheets()).toEqual(['S/0/1.jpg']);
  images[0].onerror();
  expect(sheets()).toEqual(['S/0/1.jpg', 'M/1/6.jpg']);
  expect(storyboard.getLoadedStoryboardFrame(27, 160)?.url).toContain('/S/');
  images[1].onload();
  expect(loaded).toHaveBeenCalledWith(24, 27);
  expect(storyboard.getLoadedStoryboardFrame(27, 160)?.url).toContain('/M/');
  expect(images).toHaveLength(2);
});

test('live frames follow the segments; the newest sheets may be unfinished', () => {
  const index = new SegmentListIndex();
  for (let n = 100; n < 130; n++) index.addSegment(new SegmentRecord(n, (n - 100) * 5, 5, 0, ''));
  const frameAt = (seconds: number, isLive: boolean) =>
    new LiveStoryboard(`${template}#80#45#2#2`, isLive, index).levels[0].getFrameIndexForTime(seconds);
  expect([frameAt(85, true), frameAt(90, true), frameAt(90, false)]).toEqual([117, -1, 118]);
});

test('thumbnails come from trusted hosts only', () => {
  const image = (name: string) => `https://i.zuvioimages.com/vi/a/${name}`;
  const args = { iurl: 'https://evil.example/a.jpg', iurlhq: image('hq.jpg'), iurlhq_webp: image('hq.webp') };
  expect(getThumbnailsFromArgs(args)).toEqual({ 'hqdefault.jpg': image('hq.webp') });
  const list = [1280, 1920, 1600].map((width) => ({ url: image(`${width}.jpg`).slice(6), width }));
  expect(getThumbnailsFromResponse(list)).toEqual({
    'hq720.jpg': image('1280.jpg'),
    'maxresdefault.jpg': image('1920.jpg'),
  });
});
