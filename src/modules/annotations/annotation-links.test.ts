/*
 * Checks how start times are read from texts and addresses, and whether opening a link seeks in
 * the player or opens a window. Both seekTo and window.open are replaced by spies that do nothing,
 * so the recorded calls are the result.
 */
import { expect, test, vi } from 'vitest';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { VideoData } from '../../videodata/video-data';
import { addSocialPagePath, getLinkStartSeconds, openAnnotationLink, parseTimeText } from './annotation-links';
import { parseAnnotation } from './annotation-parser';

const makeLink = (value: string, target: 'current' | 'new' = 'current') => ({ value, target, pauseOnNavigation: true });

// Every part is optional, so an empty text matches and gives 0, while "1m30" is 60 + 30. toBe
// treats NaN as equal to itself.
test.each([
  ['1h2m3s', 3723],
  ['1m30', 90],
  ['1.5', 1.5],
  ['', 0],
  ['abc', Number.NaN],
])('%j is %d seconds', (text, seconds) => {
  expect(parseTimeText(text)).toBe(seconds);
});

// The query comes before the fragment, and only "/watch" has a start time. A stray "%" in another
// parameter must not hide "t".
test.each([
  ['/watch?v=a&t=1m5s', 65],
  ['https://www.zuvio.com/watch?v=a#t=30', 30],
  ['https://www.zuvio.com/watch?v=a#top', 0],
  ['/channel/a?t=5', 0],
  ['/watch?v=a&d=50%&t=5', 5],
  ['/watch?v=a#d=50%&t=5', 5],
])('%s starts at %i', (url, seconds) => {
  expect(getLinkStartSeconds(makeLink(url))).toBe(seconds);
});

test('a link into the same video seeks, any other leaves the player', () => {
  const application = new FakeApplication();
  application.players.mainPlayer.videoData = new VideoData({ video_id: 'here' });
  const api = new PlayerModuleApi(application);
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  const seek = vi.spyOn(api, 'seekTo').mockImplementation(() => {});
  const annotation = parseAnnotation(
    new DOMParser().parseFromString('<annotation id="a" type="highlight"/>', 'text/xml').documentElement,
  )!;
  openAnnotationLink(api, annotation, makeLink('/watch?v=here&t=1m5s'));
  expect([seek.mock.calls, open.mock.calls]).toEqual([[[65]], []]);
  // A list makes the link leave the player even though the video is the same, and "ei" is removed
  // from the address.
  openAnnotationLink(api, annotation, makeLink('/watch?v=here&list=PLx&ei=1'));
  openAnnotationLink(api, annotation, makeLink('/watch?v=other'));
  expect(open.mock.calls).toEqual([
    ['/watch?v=here&list=PLx', '_top', ''],
    ['/watch?v=other', '_top', ''],
  ]);
  open.mockRestore();
  application.dispose();
});

test('the community’s pages are opened as the viewer’s account', () => {
  // The old "/u/0" and "/b/9" are removed before the new ones are put in front. Ids that aren't
  // all digits add nothing.
  expect(addSocialPagePath('123', '1', '/u/0/b/9/posts')).toBe('/u/1/b/123/posts');
  expect(addSocialPagePath('', 'x', '/posts')).toBe('/posts');
});
