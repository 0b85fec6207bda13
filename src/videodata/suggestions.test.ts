import { expect, test } from 'vitest';
import { PlayerConfig } from './player-config';
import { createPlaylistOrVideoData } from './suggestions';

test.each([
  [{ id: 'a' }, 'v=a'],
  [{ list: 'PL1', thumbnail_ids: 'a,b' }, 'list=PL1&v=a'],
  [{ list: 'PL1', thumbnail_ids: 'a,b', id: 'b' }, 'list=PL1&v=b'],
  [{ list: 'PL1' }, 'list=PL1'],
  [{ playlist: 'a,b', thumbnail_ids: 'b' }, 'v=a'],
])('%o leads to a page with something to play: %s', (record, query) => {
  const { search } = new URL(createPlaylistOrVideoData(record).getWatchUrl(new PlayerConfig()));
  expect(search).toBe(`?${query}`);
});
