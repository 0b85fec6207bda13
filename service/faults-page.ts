/*
 * Shows a list of links and also carries out the click, since both use the same address. A request
 * with a `trouble` number first changes the state of the service, then gets the list back with its
 * choice ticked. The number is simply a position in the table, so reordering the table changes
 * what an old link does.
 */
import type { Answer } from './answers';
import type { Fault } from './faults';
import type { LocalService } from './local-service';
import { makePage } from './pages';
import type { ReceivedRequest } from './received-request';

/** Faults that developers can switch on, to see how the player copes. */
const troubles: [title: string, fault?: Fault][] = [
  ['Everything works'],
  ['The media servers are busy (503)', { kind: 'media', status: 503 }],
  ['The media servers refuse everything (403)', { kind: 'media', status: 403 }],
  ['The media servers are silent', { kind: 'media', noAnswer: true }],
  ['Each answer of the media servers breaks off after 100 kB', { kind: 'media', cutAfterBytes: 100_000 }],
  [
    'The media servers never tell how long an answer is',
    { kind: 'media', change: (answer) => ({ ...answer, isUnsized: true }) },
  ],
  ['Questions about videos fail (500)', { kind: 'videoinfo', status: 500 }],
  ['Questions about videos get no answer', { kind: 'videoinfo', noAnswer: true }],
  ['Scripts get lost, but for those that the browser has kept', { kind: 'script', noAnswer: true }],
];

/** Lists the faults. The one that is picked lasts until another is picked. */
export function answerFaultsPage({ url }: ReceivedRequest, service: LocalService): Answer {
  // Without the parameter the index is -1, which finds nothing, so the service stays as it is.
  // Numbers beyond the table and text that isn't a number have the same effect.
  const picked = troubles[Number(url.searchParams.get('trouble') ?? -1)];
  if (picked) {
    // Clearing comes first, so that faults don't pile up. The first entry has no fault and
    // therefore only clears.
    service.behave();
    if (picked[1]) service.misbehave(picked[1]);
  }
  const rows = troubles.map(
    (trouble, i) => `<li><a href="/faults?trouble=${i}">${trouble[0]}</a>${trouble === picked ? ' &#10003;' : ''}`,
  );
  const hint = '<p>A click changes what the service does from now on, also for players that are open.</p>';
  return makePage('Faults', `${hint}\n<ul>\n${rows.join('\n')}\n</ul>`);
}
