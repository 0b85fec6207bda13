/*
 * Checks which marker a cue range of the host page gets, and how chapters turn into ranges on the
 * main player. Each test builds its own application, which the shared hook disposes.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { FakeApplication } from './fake-application';

let application: FakeApplication;

afterEach(() => {
  application.dispose();
  vi.restoreAllMocks();
});

// A chapter is marked even without a color, while an ad needs one: its color decides that it is
// marked, but isn't passed on.
test.for<[color: number | undefined, type: string | undefined, expected: object]>([
  [undefined, 'chapter', { visible: true, style: 'zvp-chapter-marker' }],
  [0xff, undefined, { visible: true, style: 'zvp-time-marker', color: '#0000ff' }],
  [0xff, 'ad', { visible: true, style: 'zvp-ad-progress' }],
  [undefined, 'ad', { visible: false }],
])("the host's range with color %o and type %s is marked accordingly", ([color, type, expected]) => {
  // The host page's event is raised just for clients that draw markers themselves, so the test
  // poses as one.
  application = new FakeApplication({ c: 'TVHTML5' });
  const { cueEvents, players } = application;
  cueEvents.addApiCueRange('x', 1, 2, color, type);
  const [range] = players.mainPlayer.cueRanges.getCueRanges();
  expect(range).toMatchObject({ id: 'x', start: 1000, end: 2000, namespace: 'appapi', ...expected });
  expect(application.takeRaised('onCueRangesAdded').at(-1)).toEqual([[range]]);
});

test('chapters become markers, those without an end at their start', () => {
  application = new FakeApplication({ fflags: 'enable_player_chapter_markers=true' });
  const { cueEvents, players } = application;
  // The empty marker is skipped but keeps its position, so the ids begin at 1.
  players.mainPlayer.videoData.chapterMarkers = [
    {},
    { playerChapterMarkerRenderer: { startTimeMs: 5000 } },
    { playerChapterMarkerRenderer: { startTimeMs: 7000, endTimeMs: 9000 } },
  ];
  cueEvents.addChapterMarkers();
  // The second call replaces the first one's ranges, which leaves two instead of four.
  cueEvents.addChapterMarkers();
  expect(players.mainPlayer.cueRanges.getCueRanges()).toMatchObject([
    { id: '__chapterMarker1__', start: 5000, end: 5000 },
    { id: '__chapterMarker2__', start: 7000, end: 9000 },
  ]);
});
