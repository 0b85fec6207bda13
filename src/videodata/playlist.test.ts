/*
 * Checks which request a playlist sends, which video is current and how the play order changes.
 * Nothing reaches a server: lists are built with `fetch: 0`, `send` is stubbed, or `open` is
 * pointed at a data address. Answers are mostly handed straight to `applyPlaylistResponse`, with
 * single letters as video ids.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { Playlist } from './playlist';

afterEach(() => vi.restoreAllMocks());

const videos = (ids: string) => ids.split('').map((id) => ({ encrypted_id: id }));
const currentId = (list: Playlist) => list.getVideoDataAt()?.videoId;

/**
 * The constructor itself sends the request, so both spies must be in place before it runs.
 * Undefined means that no request was opened.
 */
function requestOf(args: Record<string, unknown>): string | undefined {
  const open = vi.spyOn(XMLHttpRequest.prototype, 'open');
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
  new Playlist(args);
  return open.mock.calls[0] && decodeURIComponent(String(open.mock.calls[0][1]));
}

// `video_id` goes in front of the listed ids unless they already start with it. Only the first id
// is compared, so `b,a` with `a` becomes `a,b,a`.
test.each([
  [{ playlist: 'a,b' }, '/list_ajax?style=json&action_get_templist=1&video_ids=a,b'],
  [{ playlist: 'b,c', video_id: 'a' }, '/list_ajax?style=json&action_get_templist=1&video_ids=a,b,c'],
  [{ playlist: 'a,b', video_id: 'a' }, '/list_ajax?style=json&action_get_templist=1&video_ids=a,b'],
  [{ playlist: 'b,a', video_id: 'a' }, '/list_ajax?style=json&action_get_templist=1&video_ids=a,b,a'],
  [{ api: '1234567890123456', video_id: 'a' }, '/list_ajax?style=json&action_get_list=1&list=PL1234567890123456&v=a'],
  [{ list: 'PLxyz' }, '/list_ajax?style=json&action_get_list=1&list=PLxyz'],
  [{ list: 'me', listType: 'user_uploads' }, '/list_ajax?style=json&action_get_user_uploads_by_user=1&username=me'],
  [{ list: 'cats', listType: 'search', mob: '1' }, '/search_ajax?style=json&embeddable=1&search_query=cats&mob=1'],
  [{ list: 'PLxyz', fetch: '0' }, undefined],
])('%o asks for %s', (args, url) => {
  expect(requestOf(args)).toBe(url);
});

test('ids play from the given index and wrap around at the ends', () => {
  const list = new Playlist({ playlist: 'a,b,c', index: '1', fetch: 0 });
  expect([currentId(list), list.length, list.loaded]).toEqual(['b', 3, true]);
  expect(currentId(new Playlist({ playlist: 'a,b,c', index: 3, fetch: 0 }))).toBe('c');
  list.setPlaylistIndex(0.9);
  expect(currentId(list)).toBe('a');
  // 99 is cut to 2, the last index of three. There `hasNext()` is false without looping, but the
  // next index still wraps to 0.
  list.setPlaylistIndex(99);
  expect([currentId(list), list.hasNext(), list.hasNext(true)]).toEqual(['c', false, true]);
  expect(list.getNextPlaylistIndex()).toBe(0);
  list.setPlaylistIndex(0);
  expect([list.hasPrevious(), list.getPreviousPlaylistIndex()]).toEqual([false, 2]);
});

test('the current video stays current through shuffling and through a new answer', () => {
  const list = new Playlist({ playlist: 'a,b,c,d,e,f,g,h', index: 3, fetch: 0 });
  // A single shuffle could leave `d` in place by chance, and a lost index would go unnoticed.
  for (let round = 0; round < 20; round++) {
    list.setShuffle(true);
    expect(currentId(list)).toBe('d');
    expect(list.order.slice().sort()).toEqual([0, 1, 2, 3, 4, 5, 6, 7]);
  }
  const order = list.order.slice();
  list.applyPlaylistResponse({ video: videos('abcdefgh') });
  expect([currentId(list), list.order, list.shuffle]).toEqual(['d', order, true]);
  // Other ids make the old order useless: it is reset, and `d` is found again at position 2. The
  // shuffle ends too, because with `fetch: 0` no answer was awaited.
  list.applyPlaylistResponse({ video: videos('xydz') });
  expect([currentId(list), list.index, list.shuffle]).toEqual(['d', 2, false]);

  list.setShuffle(true);
  list.selectVideo({ videoId: 'y' });
  expect(currentId(list)).toBe('y');
  list.selectVideo({ videoId: 'unknown' });
  expect(currentId(list)).toBe('y');
});

test('a video that the list holds twice stays at its place when the answer comes', () => {
  const list = new Playlist({ playlist: 'a,b,a', index: 2, fetch: 0 });
  // A search for `a` would find position 0 first. Index 2 survives because `selectVideo` stops
  // when the current video already has the wanted id.
  list.applyPlaylistResponse({ video: videos('aba') });
  expect(list.index).toBe(2);
});

test.each([{ list: 'PLxyz' }, { playlist: 'a,b,c', video_id: 'a' }])(
  '%o is shuffled as wished before its answer; later ones bring their own order',
  (args) => {
    // The request stays unanswered, so the list is still awaited when the first answer is applied.
    // That answer clears the mark, so the second one ends the shuffle.
    vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
    const list = new Playlist(args);
    list.setShuffle(true);
    list.applyPlaylistResponse({ video: videos('abc') });
    // The current video comes first in the shuffled order, so that all other videos follow it.
    expect([list.shuffle, list.index, currentId(list)]).toEqual([true, 0, 'a']);
    list.applyPlaylistResponse({ video: videos('abcd') });
    expect([list.shuffle, list.order]).toEqual([false, [0, 1, 2, 3]]);
  },
);

test('a list without any video tells that it never comes', async () => {
  // Must be taken before the spy replaces it, or the replacement would call itself without end.
  const { open } = XMLHttpRequest.prototype;
  vi.spyOn(XMLHttpRequest.prototype, 'open').mockImplementation(function (this: XMLHttpRequest) {
    open.call(this, 'GET', 'data:application/json,{"video":[]}', true);
  });
  const onError = vi.fn();
  new Playlist({ list: 'PLxyz' }).subscribe('error', onError);
  await vi.waitFor(() => expect(onError).toHaveBeenCalled());
});

test('an answer may name the index; one without videos changes nothing', () => {
  const ready = vi.fn();
  const list = new Playlist({ list: 'PLxyz', fetch: 0, index: 1e12 });
  list.onReady(ready);
  list.applyPlaylistResponse({ video: [], title: 'none' });
  expect([list.loaded, list.title, ready.mock.calls.length]).toEqual([false, '', 0]);
  // The null entry is dropped before positions are counted, so index 1 means `b`, not `a`.
  list.applyPlaylistResponse({ video: [null, ...videos('abc')], title: 'three', index: 1 });
  expect([currentId(list), list.length, list.title, ready.mock.calls.length]).toEqual(['b', 3, 'three', 1]);
});
