/*
 * Checks the order in which listeners get events that are raised while another event is still
 * being delivered.
 */
import { expect, test } from 'vitest';
import { PlayerConfig } from '../../videodata/player-config';
import { PlayerEvents } from './player-events';

test('a state that a listener of another state raises reaches all listeners after that one', () => {
  const events = new PlayerEvents(new PlayerConfig());
  const heard: string[] = [];
  const { internalChannel } = events;
  internalChannel.subscribe('onStateChange', (state) => {
    heard.push(`first ${state}`);
    // Returns before anyone hears -1, because the event waits in the queue for its name.
    if (state === 0) events.raiseApiEvent('onStateChange', -1);
    // Other events don't report a state: they aren't held back, and reach the listeners at once.
    if (state === 0) events.raiseApiEvent('onApiChange');
  });
  internalChannel.subscribe('onApiChange', () => heard.push('api'));
  internalChannel.subscribe('onStateChange', (state) => heard.push(`second ${state}`));
  events.raiseApiEvent('onStateChange', 0);
  // Without that queue, both entries for -1 would come before "second 0".
  expect(heard).toEqual(['first 0', 'api', 'second 0', 'first -1', 'second -1']);
  events.dispose();
});
