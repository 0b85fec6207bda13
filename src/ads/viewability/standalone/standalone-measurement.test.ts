/*
 * Runs StandaloneMeasurement with the toolkit's monitors, once through a fake channel and once
 * within the same page, and then with data from an outside measurer. The channel just records what
 * is sent, and `receive` plays the other side by dispatching a message to the listeners. The
 * settings outlive a test, while the channel and the measurement are new for each.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Event, EventDispatcher } from '../../../base/events/event-dispatcher';
import { adsSdkSettings } from '../../toolkit/core/settings';
import { getActivityMonitor } from '../../toolkit/tracking/activity-monitor';
import { type ActivityChannel, getDirectActivityMonitor } from '../../toolkit/tracking/direct-monitor';
import { StandaloneMeasurement } from './standalone-measurement';

/** A fake channel between the toolkit's frame and the page. */
class Channel extends EventDispatcher implements ActivityChannel {
  readonly sent: [type: string, data: object | undefined][] = [];

  send(_name: string, type: string, data?: object): void {
    this.sent.push([type, data]);
  }

  receive(messageType: string, data: object): void {
    this.dispatchEvent(Object.assign(new Event('activityMonitor'), { messageType, data }));
  }
}

let channel: Channel;
let measurement: StandaloneMeasurement;

beforeEach(() => {
  document.body.innerHTML = '<div style="position: fixed; left: 0; top: 0; width: 100px; height: 50px"></div>';
  adsSdkSettings.activityMonitorEnabled = false;
  // The events in these tests name no element, so this setting is the one place that gives one.
  adsSdkSettings.contentElement = document.body.firstElementChild as HTMLElement;
  channel = new Channel();
  measurement = new StandaloneMeasurement();
});
afterEach(() => measurement.getHandler().measurement.tracker.reset());

test('a toolkit in a frame of its own gets its answers from the page', () => {
  const monitor = getDirectActivityMonitor();
  monitor.setMeasurement(measurement);
  monitor.init(channel);
  // The answer must repeat `eventId` 5, by which the asking side can tell its answers apart.
  channel.receive('reportVastEvent', { vastEvent: 'start', queryId: 'ad1', isFullscreen: true, eventId: 5 });
  expect(channel.sent).toEqual([
    [
      'viewability',
      { eventId: 5, viewabilityData: expect.objectContaining({ moatInit: '', viewability: expect.any(String) }) },
    ],
  ]);
  adsSdkSettings.activityMonitorEnabled = true;
  // No `loggingId` is sent here, so the answer leaves that key out.
  channel.receive('fetchAdTagUrl', { eventId: 6 });
  const engagementString = expect.stringContaining('&c=1&');
  expect(channel.sent[1]).toEqual(['engagement', { eventId: 6, engagementString }]);
});

test.for([true, false])(
  'the toolkit of the same page gets reports; in player mode (%s) impressions, too',
  (isPlayer) => {
    // `createHandler` turns impressions off if neither this nor `embeddedInPlayer` is set, so the
    // value has to be there before the handler is made.
    adsSdkSettings.servicePlayerMode = isPlayer;
    getDirectActivityMonitor().setMeasurement(measurement);
    getDirectActivityMonitor().init();
    const monitor = getActivityMonitor();
    const impressions = vi.fn();
    monitor.listen('measurable_impression', impressions);
    const reports: (string | null)[] = [];
    for (const event of ['start', 'firstquartile']) {
      monitor.reportVastEvent(event, 'ad1', ({ viewability }) =>
        reports.push(new URLSearchParams(viewability).get('c')),
      );
    }
    expect(reports).toEqual(['1', '1']);
    // Both events report a fully visible ad, yet in player mode the impression is told just once.
    expect(impressions).toHaveBeenCalledTimes(isPlayer ? 1 : 0);
    monitor.unlisten('measurable_impression', impressions);
    adsSdkSettings.servicePlayerMode = false;
  },
);

test('an outside measurer is heard only where it measures', () => {
  const { state } = measurement.getHandler().measurement;
  measurement.listenToMeasurers(channel);
  const report = () => new URLSearchParams(measurement.handleVastEvent('midpoint', 'ad1', {}).viewability);
  const viewabilityData = { exposure: 0.7, screenShare: 0.2, position: { top: 1, right: 4, bottom: 3, left: 2 } };
  channel.receive('viewabilityMeasurement', { queryId: 'ad1', viewabilityData });
  // With another method the data are dropped and no ad is created. The event has no element, so it
  // can't create one either, and the report tells `nf`.
  expect(report().get('msg')).toBe('nf');
  state.method = 'exc';
  // The first message left nothing behind, so it is sent again. Now the exposure of 0.7 becomes
  // `c`, and `p` lists the position as top, left, bottom, right: 1,2,3,4.
  channel.receive('viewabilityMeasurement', { queryId: 'ad1', viewabilityData });
  expect(Object.fromEntries(report())).toMatchObject({
    avms: 'exc',
    c: '0.7',
    emc: '1',
    emb: '0,0,1,0,0',
    p: '1,2,3,4',
  });
});
