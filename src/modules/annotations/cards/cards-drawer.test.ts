import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { publishGlobalTopic } from '../../../base/events/global-topics';
import { PlayerModuleApi } from '../../../player/api/module-api';
import { FakeApplication } from '../../../player/app/fake-application';
import { VideoData } from '../../../videodata/video-data';
import type { Annotation } from '../annotation';
import { IvEventLogger } from '../iv-event-logger';
import { CardsDrawer, OPENED_BY_ITSELF } from './cards-drawer';
import { PollCard } from './info-card';

let application: FakeApplication;
let api: PlayerModuleApi;
let drawer: CardsDrawer;
const raiseTeaserEvent = vi.fn();

beforeEach(() => {
  application = new FakeApplication();
  api = new PlayerModuleApi(application);
  drawer = new CardsDrawer({
    api,
    host: { raiseCardStateChange: vi.fn(), raiseTeaserEvent },
    logger: new IvEventLogger(api),
    videoData: new VideoData({ length_seconds: '60' }),
    playerType: 1,
  });
});

afterEach(() => {
  drawer.dispose();
  application.dispose();
});

const makeCard = (id: string, data: object): Annotation => ({
  id,
  type: 'card',
  style: '',
  logData: '',
  itct: '',
  actions: [],
  data: { card_type: 'video', title: id, ...data },
});
const getTitles = () => Array.from(drawer.element.querySelectorAll('h2'), (title) => title.textContent);
const countRanges = () => application.players.mainPlayer.cueRanges.getCueRanges().length;

test('cards stand in the order of their times; one with a known id takes its place', () => {
  const rangesBefore = countRanges();
  drawer.addCard(makeCard('late', { start_ms: 10_000 }));
  drawer.addCard(makeCard('{{second}}', { start_ms: 5000, timestamp: 2 }));
  drawer.addCard(makeCard('first', { start_ms: 5000, timestamp: 1 }));
  drawer.addCard(makeCard('unknown', { card_type: 'hologram' }));
  expect(getTitles()).toEqual(['first', '{{second}}', 'late']);
  drawer.addCard(makeCard('first', { start_ms: 20_000, title: 'moved' }));
  expect(getTitles()).toEqual(['{{second}}', 'late', 'moved']);
  expect(countRanges() - rangesBefore).toBe(3);
  drawer.dispose();
  expect(countRanges()).toBe(rangesBefore - 1);
});

test('a card with more text than the drawer may have leaves the others alone', () => {
  const wordy = { meta_info: Array(50).fill('word '.repeat(100)) };
  drawer.addCard(makeCard('first', {}));
  drawer.addCard(makeCard('wordy', wordy));
  drawer.addCard(makeCard('last', {}));
  expect(getTitles()).toEqual(['first', 'last']);
});

test.each([
  [173, false],
  [174, true],
])('a player of %i pixels has room for the drawer: %s', (height, hasRoom) => {
  drawer.addCard(makeCard('a', {}));
  application.events.raiseInternalEvent('appresize', { width: 320, height });
  drawer.openDrawer(OPENED_BY_ITSELF);
  expect([drawer.isAvailable(), drawer.isOpen]).toEqual([hasRoom, hasRoom]);
});

test('a drawer whose time has come already opens with the cards that follow its settings', async () => {
  const { cueRanges, seeking } = application.players.mainPlayer;
  vi.spyOn(seeking, 'getCurrentTime').mockReturnValue(2);
  cueRanges.start();
  drawer.applyDrawerSettings({ ...makeCard('drawer', {}), data: { autoOpenMs: 1000 } });
  drawer.addCard(makeCard('a', { start_ms: 30_000 }));
  await expect.poll(() => drawer.isOpen).toBe(true);
});

test('controls that come after the cards still get the teaser and the title', () => {
  vi.spyOn(application.players.mainPlayer.seeking, 'getCurrentTime').mockReturnValue(4);
  vi.spyOn(api, 'getPlayerState').mockReturnValue(1);
  drawer.applyDrawerSettings({ ...makeCard('drawer', {}), data: { headerText: 'More' } });
  drawer.addCard(makeCard('a', { start_ms: 1000, teaser_text: 'Look', teaser_duration_ms: 3000 }));
  drawer.addCard(makeCard('b', { start_ms: 2000 }));
  raiseTeaserEvent.mockClear();
  const button = document.createElement('button');
  button.className = 'zvp-cards-button';
  api.getRootNode().appendChild(button);
  application.events.raiseInternalEvent('controlsready');
  expect(raiseTeaserEvent.mock.calls).toEqual([[{ teaserText: 'Look', durationMs: 3000 }]]);
  expect(button.title).toBe('More');
});

test.each([
  ['its own button', () => [api.getRootNode()], 1],
  ['the button of another player', () => [document.createElement('div')], 0],
  ['a script that names no player', () => [], 1],
])('clicks on %s', async (_, getPlayer, count) => {
  const report = vi.spyOn(api, 'sendVideoStatsEngageEvent');
  publishGlobalTopic('iv-teaser-clicked', false, ...getPlayer());
  await new Promise((resolve) => setTimeout(resolve));
  expect(report).toHaveBeenCalledTimes(count);
});

test('a vote is counted, moved and taken back', () => {
  const choices = [1, 2, 0].map((count) => ({ desc: 'x', count }));
  const poll = new PollCard('poll', { choices, old_vote: null }, '');
  const getShares = () => poll.choices.map((choice) => poll.getShare(choice));
  expect(getShares()).toEqual([0, 0, 0]);
  poll.toggleVote(2);
  expect(getShares()).toEqual([0.25, 0.5, 0.25]);
  poll.toggleVote(0);
  expect(getShares()).toEqual([0.5, 0.5, 0]);
  poll.toggleVote(0);
  expect([poll.vote, ...poll.choices.map(({ count }) => count)]).toEqual([null, 1, 2, 0]);
});
