/*
 * Describes the sample live streams: clocks that are already running and one event that is yet to
 * start. The event's state lives in a LiveEvent that the caller passes in, and the sample refers
 * to that same object both for its start time and for its playability. Its status is worked out
 * anew at each reading, so the answer changes from offline to OK once the start time has passed.
 */
import { liveCaptions } from './captions';
import type { SampleExtras } from './catalogue';

const TIME_TO_START = 60_000;

/** A live event that starts a minute after the first request for it. */
export class LiveEvent {
  /**
   * 0 means that no start has been chosen yet.
   */
  private time = 0;

  /** When the event starts, in milliseconds since 1970. Tests set this time, so as not to wait a minute. */
  get startTime(): number {
    // The first reading fixes the start, and later ones return the same time. Setting the time to
    // 0 would make the next reading choose again.
    this.time ||= Date.now() + TIME_TO_START;
    return this.time;
  }

  set startTime(time: number) {
    this.time = time;
  }

  describeStatus(): object {
    // This reading may be the one that starts the minute, so a first call without a set time
    // describes an event still to come.
    if (Date.now() >= this.startTime) return { status: 'OK' };
    // Seconds are rounded up, so the announced time is never before the real one: 5,000,500 ms
    // becomes '5001'.
    const slate = {
      scheduledStartTime: String(Math.ceil(this.startTime / 1000)),
      canShowCountdown: true,
      mainText: { runs: [{ text: 'Live in a moment' }] },
      subtitleText: { simpleText: new Date(this.startTime).toUTCString() },
      thumbnail: { thumbnails: [320, 1280, 480].map((width) => ({ url: getPictureUrl(width), width })) },
      actionButtons: [{ toggleButtonRenderer: reminder }],
    };
    return {
      status: 'LIVE_STREAM_OFFLINE',
      liveStreamability: {
        liveStreamabilityRenderer: { offlineSlate: { liveStreamOfflineSlateRenderer: slate } },
      },
    };
  }
}

const getPictureUrl = (width: number) => `/vi/zvLiveEvent/${width > 480 ? 'hq720' : 'hqdefault'}.jpg`;

const reminder = {
  isToggled: false,
  defaultText: { simpleText: 'Set reminder' },
  toggledText: { simpleText: 'Reminder set' },
  defaultIcon: { iconType: 'NOTIFICATIONS_NONE' },
  toggledIcon: { iconType: 'NOTIFICATIONS_ACTIVE' },
  defaultServiceEndpoint: { addUpcomingEventReminderEndpoint: { params: 'zvLiveEvent-add' } },
  toggledServiceEndpoint: { removeUpcomingEventReminderEndpoint: { params: 'zvLiveEvent-remove' } },
};

/** The player never requests this manifest, because the formats already describe the stream. */
const info = { live_playback: 1, dashmpd: '/manifest', length_seconds: 0, storyboard_spec: '' };
/** Live streams have no preview images. */
const response = { storyboards: undefined };

export const makeLiveSamples = (event: LiveEvent): ({ id: string; title: string } & SampleExtras)[] => [
  { id: 'zvLive', title: 'Live clock', live: { startTime: 0 }, info, response },
  {
    id: 'zvLiveDvr',
    title: 'Live clock that can be wound back',
    flags: 'html5_manifestless_interpolate=true&html5_shrink_live_timestamps=true&html5_manifestless_captions=true',
    live: { startTime: 0 },
    streams: [liveCaptions],
    info: { ...info, hlsdvr: 1 },
    response,
  },
  {
    id: 'zvLiveManifest',
    title: 'Live clock whose segments stand in a manifest',
    live: { startTime: 0 },
    hasManifest: true,
    info: { live_playback: 1, hlsdvr: 1, length_seconds: 0, storyboard_spec: '' },
    response,
  },
  {
    id: 'zvLiveAds',
    title: 'Live clock with an ad break in every minute',
    live: { startTime: 0 },
    ads: { slots: '-1' },
    info: { ...info, hlsdvr: 1, livestream: 1 },
    response,
  },
  {
    id: 'zvLiveEvent',
    title: 'A live event that starts in a minute',
    flags: 'live_vesko_v2=true',
    live: event,
    info,
    response: {
      ...response,
      // A getter, because a plain value would keep the status of the moment when the samples were
      // made. Copying this object with a spread would read it once and freeze it likewise.
      get playabilityStatus() {
        return event.describeStatus();
      },
    },
  },
];
