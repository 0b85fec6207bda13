import { expect, test } from 'vitest';
import { dropConflictingEvents, encodeReport, orderPingFields, ParamList } from './report-encoding';

test('fields are joined as they are', () => {
  expect(encodeReport({ a: true, b: false, c: '', d: 5, e: [], f: [1, 2], g: undefined })).toBe('a&c&d=5&e&f=1,2');
  expect(new ParamList().add('a', 1, 2).add('b', 2).add('c', 3).encode()).toBe('b=2&c=3&a=1');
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
  const events = [event('a'), event('b'), event('a'), event('b', 1), event('c')];
  dropConflictingEvents(events);
  expect(events.map(({ name }) => name)).toEqual(['a', 'a', 'c']);
});
