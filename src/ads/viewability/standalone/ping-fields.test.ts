/*
 * Checks the order of ping fields and the removal of contradictory events, each with one small
 * input.
 */
import { expect, test } from 'vitest';
import { dropConflictingEvents, orderPingFields } from './ping-fields';

test('what must not be cut off comes first', () => {
  expect(orderPingFields({ url: 'u', x: 1, tos: [1, 2], y: undefined, p: 3 })).toEqual([
    'p=3',
    'tos=1,2',
    'x=1',
    'url=u',
  ]);
});

test('events that are told in two ways are dropped', () => {
  const event = (name: string, value = 0) => ({
    name,
    value,
    equals: (other: object) => 'value' in other && other.value === value,
  });
  // The two records of `b` have the values 0 and 1, so both go; the equal ones of `a` both stay.
  const events = [event('a'), event('b'), event('a'), event('b', 1), event('c')];
  dropConflictingEvents(events);
  expect(events.map(({ name }) => name)).toEqual(['a', 'a', 'c']);
});
