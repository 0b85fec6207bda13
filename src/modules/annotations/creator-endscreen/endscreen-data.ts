import type { VisualElement } from '../../../base/logging/visual-elements';
import { sanitizeUrl } from '../../../base/net/safe-urls';
import { type FormattedText, formattedTextToPlainText } from '../../../videodata/formatted-text';
import { type AnnotationData, toList, toNumber, toRecord, toText } from '../annotation';
import { toVisualElement } from '../element-reports';

export interface EndscreenData {
  readonly startMs: number;
  readonly impressionUrls: readonly string[];
  /** Whether the video ends where its end screen would begin. */
  readonly skip: boolean;
  readonly visualElement: VisualElement | null;
  readonly elements: readonly EndscreenElementData[];
}

/** "current" replaces the page or, for videos, the player's video. "new" opens a new window. */
export type OpenTarget = 'current' | 'new';

interface CommonElementData {
  readonly id: string;
  readonly title: string;
  readonly ariaLabel: string;
  readonly metadata: string;
  readonly callToAction: string;
  readonly imageUrl: string;
  /** Place and width as fractions of the picture. */
  readonly left: number;
  readonly top: number;
  readonly width: number;
  /** The card's width divided by its height, both in pixels. */
  readonly aspectRatio: number;
  readonly startMs: number;
  readonly endMs: number;
  readonly impressionUrls: readonly string[];
  readonly hovercardShowUrls: readonly string[];
  readonly clickUrls: readonly string[];
  /** Passed to the page that the card opens. */
  readonly sessionData: { readonly itct: string };
  readonly visualElement: VisualElement | null;
}

interface TargetData {
  /** Empty if the card has no link. */
  readonly targetUrl: string;
  readonly openTarget: OpenTarget;
  readonly logsClickGesture: boolean;
}

type TypedData = TargetData &
  (
    | { readonly type: 'VIDEO'; readonly videoDuration: string }
    | { readonly type: 'PLAYLIST'; readonly playlistLength: string }
    | ({ readonly type: 'CHANNEL' } & ChannelData)
    | { readonly type: 'WEBSITE'; readonly iconUrl: string }
  );

interface ChannelData {
  readonly channelId: string;
  /** Whether the card is for the channel of this video. Only such a card can have a subscribe button. */
  readonly isSubscribe: boolean;
  readonly subscribeButton: SubscribeButtonData | null;
  readonly subscribersText: string;
}

export type EndscreenElementData = CommonElementData & TypedData;

export interface SubscribeButtonData {
  readonly subscribed: boolean;
  readonly subscribeText: string;
  readonly subscribeCount: string;
  readonly unsubscribeText: string;
  readonly unsubscribeCount: string;
  readonly enabled: boolean;
  readonly signinUrl: string;
  readonly classic: boolean;
}

/**
 * Reads the service's data of an end screen. `defaultTarget`: where videos and playlists open. Throws an error if a
 * text has an unexpected form.
 */
export function parseEndscreenRenderer(value: unknown, defaultTarget: OpenTarget): EndscreenData {
  const renderer = toRecord(value);
  const elements = toList(renderer.elements).map((entry, i) =>
    parseElement(toRecord(toRecord(entry).endscreenElementRenderer), `element-${i}`, defaultTarget),
  );
  return {
    startMs: toTime(renderer.startMs),
    impressionUrls: readBaseUrls(renderer.impressionUrls),
    skip: Boolean(renderer.skipEndscreen),
    visualElement: toVisualElement(renderer.trackingParams),
    elements: elements.filter((element): element is EndscreenElementData => element !== null),
  };
}

/** Reads the data of one card. Returns null if the kind of card is unknown. */
function parseElement(renderer: AnnotationData, id: string, defaultTarget: OpenTarget): EndscreenElementData | null {
  const typed = readTypedData(renderer, defaultTarget);
  if (!typed) return null;
  const accessibility = toRecord(toRecord(renderer.title).accessibility);
  return {
    ...typed,
    id,
    title: readText(renderer.title),
    ariaLabel: toText(toRecord(accessibility.accessibilityData).label),
    metadata: readText(renderer.metadata),
    callToAction: readText(renderer.callToAction),
    imageUrl: readThumbnailUrls(renderer.image).pop() ?? '',
    left: toNumber(renderer.left),
    top: toNumber(renderer.top),
    width: toNumber(renderer.width),
    aspectRatio: toNumber(renderer.aspectRatio) || 16 / 9,
    startMs: toTime(renderer.startMs),
    endMs: toTime(renderer.endMs),
    impressionUrls: readBaseUrls(renderer.impressionUrls),
    hovercardShowUrls: readBaseUrls(renderer.hovercardShowUrls),
    clickUrls: readBaseUrls(toRecord(renderer.endpoint).loggingUrls),
    sessionData: { itct: toText(renderer.trackingParams) },
    visualElement: toVisualElement(renderer.trackingParams),
  };
}

function readTypedData(renderer: AnnotationData, defaultTarget: OpenTarget): TypedData | null {
  const endpoint = toRecord(renderer.endpoint);
  const url = toText(toRecord(endpoint.urlEndpoint).url);
  const video: TargetData = {
    targetUrl: sanitizeUrl(url || makeWatchUrl(endpoint.watchEndpoint)),
    openTarget: defaultTarget,
    logsClickGesture: false,
  };
  switch (renderer.style) {
    case 'VIDEO':
      return { type: 'VIDEO', ...video, videoDuration: readText(renderer.videoDuration) };
    case 'PLAYLIST':
      return { type: 'PLAYLIST', ...video, playlistLength: readText(renderer.playlistLength) };
    case 'CHANNEL': {
      const channel = readChannelData(renderer, toText(toRecord(endpoint.browseEndpoint).browseId));
      const targetUrl = channel.channelId && `/channel/${encodeURIComponent(channel.channelId)}`;
      return { type: 'CHANNEL', targetUrl, openTarget: 'new', logsClickGesture: false, ...channel };
    }
    case 'WEBSITE': {
      const iconUrl = readThumbnailUrls(renderer.icon)[0] ?? '';
      return { type: 'WEBSITE', targetUrl: sanitizeUrl(url), openTarget: 'new', logsClickGesture: true, iconUrl };
    }
    default:
      return null;
  }
}

function makeWatchUrl(endpoint: unknown): string {
  const { videoId, playlistId, startTimeSeconds } = toRecord(endpoint);
  const parts = [
    ['v', toText(videoId)],
    ['list', toText(playlistId)],
    ['t', toNumber(startTimeSeconds) ? toText(startTimeSeconds) : ''],
  ].filter(([, value]) => value);
  return parts.length ? `/watch?${parts.map(([name, value]) => `${name}=${encodeURIComponent(value)}`).join('&')}` : '';
}

function readChannelData(renderer: AnnotationData, channelId: string): ChannelData {
  const isSubscribe = Boolean(renderer.isSubscribe);
  return {
    channelId,
    isSubscribe,
    subscribeButton: isSubscribe ? readSubscribeButton(renderer) : null,
    subscribersText: isSubscribe ? '' : readText(renderer.subscribersText),
  };
}

/** Reads the data of a subscribe button. Returns null if a text or the sign-in link is missing. */
function readSubscribeButton(renderer: AnnotationData): SubscribeButtonData | null {
  const button = toRecord(toRecord(renderer.hovercardButton).subscribeButtonRenderer);
  const signinUrl = toText(toRecord(toRecord(renderer.signinEndpoint).webNavigationEndpointData).url);
  const subscribeText = readText(button.unsubscribedButtonText);
  const unsubscribeText = readText(button.subscribedButtonText);
  if (!subscribeText || !(signinUrl || (unsubscribeText && !renderer.signinEndpoint))) return null;
  const subscribed = Boolean(button.subscribed);
  const count = readText(button.subscriberCountText);
  // The button shows the number of subscribers. A click changes it, so the data contain a number for each state of the
  // button.
  return {
    subscribed,
    subscribeText,
    subscribeCount: subscribed ? readText(button.subscriberCountWithUnsubscribeText) : count,
    unsubscribeText,
    unsubscribeCount: subscribed ? count : readText(button.subscriberCountWithSubscribeText),
    enabled: Boolean(button.enabled),
    signinUrl,
    classic: Boolean(renderer.useClassicSubscribeButton),
  };
}

function readText(value: unknown): string {
  return formattedTextToPlainText(toRecord(value) as FormattedText);
}

function readBaseUrls(value: unknown): string[] {
  return toList(value)
    .map((entry) => toText(toRecord(entry).baseUrl))
    .filter(Boolean);
}

function readThumbnailUrls(image: unknown): string[] {
  return toList(toRecord(image).thumbnails).map((thumbnail) => toText(toRecord(thumbnail).url));
}

function toTime(value: unknown): number {
  return Math.trunc(toNumber(value));
}
