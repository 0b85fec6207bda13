/*
 * Checks that a manager gets the same source node back after a switch to another element, and that
 * it tries a failed resume again.
 */
import { expect, test } from 'vitest';
import { Html5MediaElement } from './element/html5-element';
import { getAudioContext, WebAudioManager } from './web-audio-manager';

test('elements can change to and fro, each with its one source node', () => {
  const manager = new WebAudioManager(
    () => expect.unreachable(),
    () => () => {},
  );
  expect(manager.isWebAudioAvailable()).toBe(false);
  const first = new Html5MediaElement(document.createElement('video'));
  manager.setManagerMediaElement(first);
  expect(manager.isWebAudioAvailable()).toBe(true);
  const node = manager.getMediaElementSourceNode();
  node.connect(manager.createGain()).connect(manager.getAudioDestination());
  manager.setManagerMediaElement(new Html5MediaElement(document.createElement('audio')));
  expect(manager.getMediaElementSourceNode()).not.toBe(node);
  manager.setManagerMediaElement(first);
  // Nodes are kept per element beyond the switch, because creating a second one for the same
  // element would throw.
  expect(manager.getMediaElementSourceNode()).toBe(node);
  manager.dispose();
});

test('a suspended context resumes with playback and then stops listening', async () => {
  const context = getAudioContext() as AudioContext;
  await context.suspend();
  let onState: ((isPlaying: boolean) => void) | null = null;
  const manager = new WebAudioManager(
    () => expect.unreachable(),
    (listener) => {
      onState = listener;
      return () => (onState = null);
    },
  );
  manager.initialize();
  let resumes = 0;
  // This stub leaves the context suspended, so the manager's state check doesn't skip the second
  // attempt.
  context.resume = () => {
    resumes++;
    return resumes === 1 ? Promise.reject(new Error('not yet')) : Promise.resolve();
  };
  // Without playback nothing resumes. The first `true` is rejected and keeps the listener, the
  // second one succeeds and removes it.
  for (const isPlaying of [false, true, true]) {
    onState!(isPlaying);
    // Lets the promise callbacks run before the next state arrives.
    await new Promise((resolve) => setTimeout(resolve));
  }
  expect([resumes, onState]).toEqual([2, null]);
});
