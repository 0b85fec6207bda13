/*
 * Checks how requests wait for a captions module that never fills its slot: the loader is a stub,
 * and fake time runs until the viewer's wish for captions expires.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeApplication } from '../app/fake-application';
import { CaptionRequests } from './caption-requests';
import type { CaptionsModule, ModuleSlots } from './module-types';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test('captions that don’t come are off again after a while; what the host has asked for stays', () => {
  const application = new FakeApplication();
  const requests = new CaptionRequests(
    { captions: null } as ModuleSlots,
    application.events,
    () => true,
    vi.fn(),
    () => true,
  );
  const shown: boolean[] = [];
  application.events.internalChannel.subscribe('onApiChange', () => shown.push(requests.areOn()));
  const reset = vi.fn();
  requests.ask('reset', reset);
  requests.toggle();
  vi.advanceTimersByTime(10000);
  expect(shown).toEqual([true, false]);
  const toggleCaptions = vi.fn();
  // The timeout deleted only the request to switch on, so `reset` still runs here, and captions
  // aren't toggled long after the viewer's click.
  requests.passTo({ toggleCaptions } as unknown as CaptionsModule);
  expect([reset.mock.calls.length, toggleCaptions.mock.calls.length]).toEqual([1, 0]);
  application.dispose();
});
