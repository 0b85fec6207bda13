/*
 * Checks with fake timers that a click inside the container lets an ending ad cover the picture,
 * and that further clicks prolong the cover.
 */
import { expect, test, vi } from 'vitest';
import { FakeApplication } from '../../player/app/fake-application';
import { VideoAdsContainer } from './video-ads-container';

test('after an ad only the quick further clicks of who has skipped it are kept from the video', () => {
  const container = new VideoAdsContainer(new FakeApplication().config);
  const isCovered = () => container.element.classList.contains('ad-skipped');
  container.coverPicture();
  expect(isCovered()).toBe(false);

  const button = container.adContainer.appendChild(document.createElement('button'));
  button.addEventListener('click', () => container.coverPicture());
  vi.useFakeTimers();
  button.click();
  // The second check falls 800 ms after the first click, past the limit of 500 ms, so it passes
  // because the click at 400 ms restarted the timer.
  for (const pause of [400, 400]) {
    vi.advanceTimersByTime(pause);
    expect(isCovered()).toBe(true);
    container.element.click();
  }
  vi.advanceTimersByTime(500);
  expect(isCovered()).toBe(false);
  vi.useRealTimers();
  container.dispose();
});
