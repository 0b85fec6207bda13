/*
 * Checks the path of an event from a dispatcher to its parent, and the removal of listeners
 * through a `ListenerGroup`, for dispatchers as well as for DOM elements.
 */
import { expect, test, vi } from 'vitest';
import { Event, EventDispatcher } from './event-dispatcher';
import { ListenerGroup } from './listener-group';

test('an event reaches the listeners, then the parent, until it is stopped', () => {
  const parent = new EventDispatcher();
  const child = new EventDispatcher();
  child.setParentDispatcher(parent);
  const calls: string[] = [];
  const owner = { name: 'owner' };
  const group = new ListenerGroup(owner);
  // A `function`, because an arrow function would ignore the `this` that the group binds to
  // `owner`.
  group.listen(parent, ['open', 'close'], function (event: Event) {
    calls.push(`${this.name} ${event.type} ${event.target === child}`);
  });
  group.listenOnce(child, ['open', 'close'], (event: Event) => calls.push(`once ${event.type}`));
  child.dispatchEvent('open');
  child.dispatchEvent(new Event('open'));
  // The first event reaches the child's listener, which is then removed, and the parent's. The
  // second reaches only the parent's, which makes three calls.
  expect(calls).toEqual(['once open', 'owner open true', 'owner open true']);

  child.listen('close', (event: Event) => event.stopPropagation());
  child.dispatchEvent('close');
  // The listener for "close" that was added first still runs. Stopping the event only keeps it
  // from the parent.
  expect(calls.slice(3)).toEqual(['once close']);
  group.dispose();
  child.dispatchEvent('open');
  expect(calls).toHaveLength(4);
  expect(parent.hasListener('open')).toBe(false);
});

test('a group’s listener is found again by source, type and handler', () => {
  const target = document.createElement('button');
  const handler = vi.fn();
  const group = new ListenerGroup();
  group.listen(target, 'click', handler);
  target.click();
  // Takes the original handler, though the button holds a bound copy of it. The group finds the
  // copy through its registration.
  group.unlisten(target, 'click', handler);
  target.click();
  expect(handler).toHaveBeenCalledTimes(1);
});
