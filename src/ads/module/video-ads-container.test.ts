import { expect, test } from 'vitest';
import { FakeApplication } from '../../player/app/fake-application';
import { VideoAdsContainer } from './video-ads-container';

test('after an ad only the second click of who has skipped it is kept from the video', () => {
  const container = new VideoAdsContainer(new FakeApplication().config);
  const isCovered = () => container.element.classList.contains('ad-skipped');
  container.coverPicture();
  expect(isCovered()).toBe(false);

  const button = container.adContainer.appendChild(document.createElement('button'));
  button.addEventListener('click', () => container.coverPicture());
  button.click();
  expect(isCovered()).toBe(true);
  container.dispose();
});
