/*
 * Checks the bar's layout for several player sizes, and when the bar may become visible. Each test
 * gets a new fake application and host, and a bar with its left controls and times. Adding the
 * times subscribes the bar to `appresize`, so a test raises that event and then reads the
 * element's style.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EventPublisher } from '../../base/events/event-publisher';
import { setMessages } from '../../base/page/message-table';
import { FakeApplication } from '../../player/app/fake-application';
import { PlayerState, StateFlag } from '../../player/state/player-state';
import { defaultMessages } from '../../player/view/messages';
import { makeFakeHost } from '../fake-host';
import { Tooltip } from '../progress/tooltip';
import { ControlBar } from './control-bar';

let application: FakeApplication;
let host: ReturnType<typeof makeFakeHost>;
let bar: ControlBar;

beforeEach(() => {
  setMessages(defaultMessages);
  application = new FakeApplication({ video_id: 'video' });
  const { element } = application.rootView;
  // Bound, because the DOM's listener methods must be called on their own element.
  Object.assign(application.rootView, {
    addEventListener: element.addEventListener.bind(element),
    removeEventListener: element.removeEventListener.bind(element),
  });
  host = makeFakeHost(application);
  Object.assign(host, { autohide: Object.assign(new EventPublisher(), { activityFlags: 1 }) });
  // Must be set before `addTimes`, whose first layout writes the tooltip's maximum width.
  Object.assign(host, { tooltip: new Tooltip(host) });
  bar = new ControlBar(host);
  // Comes first, because `addTimes` adds the volume slider only if the mute button exists.
  bar.addLeftControls();
  bar.addTimes();
});

afterEach(() => {
  bar.dispose();
  application.dispose();
  vi.restoreAllMocks();
});

// The width is the player's less both margins, but at least 100: 300 - 2 * 12 = 276, while 110 -
// 24 = 86 becomes 100.
test.each([
  { width: 300, isBig: false, isDni: false, left: '12px', barWidth: '276px' },
  { width: 110, isBig: false, isDni: false, left: '12px', barWidth: '100px' },
  { width: 1280, isBig: true, isDni: false, left: '24px', barWidth: '1232px' },
  { width: 640, isBig: false, isDni: true, left: '0px', barWidth: '640px' },
])('the bar of a player $width pixels wide lies at $left', ({ width, isBig, isDni, left, barWidth }) => {
  application.players.getVideoData().isDni = isDni;
  vi.spyOn(host, 'isBigMode').mockReturnValue(isBig);
  application.events.raiseInternalEvent('appresize', { width, height: 200 });
  const { style } = bar.element;
  expect([style.left, style.width, host.tooltip.tooltipMaxWidth]).toEqual([
    left,
    barWidth,
    Number.parseInt(barWidth, 10),
  ]);
});

test('it shows once the video has started', () => {
  bar.setControlBarHidden(false);
  expect(bar.visible).toBe(false);
  application.players.mainPlayer.states.state = new PlayerState(StateFlag.Playing);
  bar.setControlBarHidden(false);
  expect(bar.visible).toBe(true);
});
