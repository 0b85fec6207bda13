/*
 * Checks, through `RemoteButton`, that a button which becomes wanted while the pointer is over the
 * bottom bar stays hidden until the pointer leaves the bar.
 */
import { expect, test, vi } from 'vitest';
import { FakeApplication } from '../../player/app/fake-application';
import { makeFakeHost } from '../fake-host';
import { RemoteButton } from './remote-button';

test('screens that turn up move no button while the pointer is in the bar', () => {
  const application = new FakeApplication();
  const host = Object.assign(makeFakeHost(application), { tooltip: { attachTooltip: () => () => {} } as never });
  // The mocked option hands out this same array, so the later `push` is seen at the next refresh.
  // One entry counts as no other screen, two as one.
  const receivers = ['This computer'];
  vi.spyOn(host.api, 'getOption').mockImplementation((_module, name) => (name === 'receivers' ? receivers : false));
  vi.spyOn(host.api, 'getPlayerSize').mockReturnValue({ width: 640, height: 360 });
  const bar = document.createElement('div');
  bar.className = 'zvp-chrome-bottom';
  const button = new RemoteButton(host);
  button.attachTo(bar);
  vi.spyOn(bar, 'matches').mockReturnValue(true);
  receivers.push('Living room');
  application.events.raiseInternalEvent('onQrxReceiversChange');
  expect(button.visible).toBe(false);
  bar.dispatchEvent(new MouseEvent('mouseleave'));
  expect(button.visible).toBe(true);
  button.dispose();
  application.dispose();
});
