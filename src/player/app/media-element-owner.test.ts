/*
 * Replaces the media element while a mocked picture-in-picture window claims to show it, then
 * checks which element asks for the window once its metadata arrives.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeApplication } from './fake-application';

let application: FakeApplication;

beforeEach(() => {
  application = new FakeApplication();
});

afterEach(() => {
  application.dispose();
  vi.restoreAllMocks();
});

const getElement = () => application.elements.mediaElement!.getElement() as HTMLVideoElement;

test('a picture-in-picture window gets the element that replaces its own, unless the viewer has closed it', () => {
  const { elements } = application;
  const request = vi.spyOn(HTMLVideoElement.prototype, 'requestPictureInPicture').mockRejectedValue(new Error());
  const shown = vi.spyOn(document, 'pictureInPictureElement', 'get').mockReturnValue(getElement());
  const replace = () => {
    elements.releaseMediaElement();
    elements.createMainMediaElement();
  };
  replace();
  getElement().dispatchEvent(new Event('loadedmetadata'));
  expect(request.mock.contexts).toEqual([getElement()]);
  // The window still reports the first element, so the second release leaves `lastInWindow`
  // unchanged. The third element therefore listens for its metadata too, and only the null below
  // holds back another request.
  replace();
  shown.mockReturnValue(null);
  getElement().dispatchEvent(new Event('loadedmetadata'));
  expect(request).toHaveBeenCalledOnce();
});
