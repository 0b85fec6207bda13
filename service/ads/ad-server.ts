import { readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { type Answer, notFound, pixel } from '../answers';
import { answerBytes } from '../media';
import { escapeText, makePage } from '../pages';
import type { ReceivedRequest } from '../received-request';
import { adExtraAnswers } from './ad-extras';
import { adKindAnswers, answerBanner } from './ad-kinds';
import { writeAdXml } from './ad-xml';
import { pageAdAnswers } from './page-ads';

interface Clip {
  data: Buffer;
  changedAt: number;
}

interface Ad {
  id: string;
  title: string;
  clip: 'tea' | 'rails' | 'clock';
  /** The ad's length, as "hh:mm:ss". */
  duration: string;
  skipAfter?: string;
  /** Whether the ad's server gets reports on how visible the ad was. */
  isViewCounted?: boolean;
}

const tea: Ad = {
  id: 'tea',
  title: 'Paper Boat Tea',
  clip: 'tea',
  duration: '00:00:15',
  skipAfter: '00:00:05',
};
const clock: Ad = { id: 'clock', title: 'A minute', clip: 'clock', duration: '00:01:00', isViewCounted: true };
const rails: Ad = { id: 'rails', title: 'Slow Rails to the coast', clip: 'rails', duration: '00:00:08' };

/**
 * The ordinary ads, by their place in the video. The player adds this place to the address of the ad tag, as the
 * parameter "vpos".
 */
const adsByPosition: Record<string, Ad> = {
  preroll: tea,
  midroll: rails,
  postroll: { ...rails, id: 'rails-back', title: 'Slow Rails and back' },
};

const trackedEvents = [
  'creativeView',
  'start',
  'firstQuartile',
  'midpoint',
  'thirdQuartile',
  'complete',
  'mute',
  'unmute',
  'pause',
  'resume',
  'fullscreen',
  'exitFullscreen',
  'close',
];

/** Answers to `/ads/tag?name=...`, by name. All other names get an ordinary ad. */
const answersByName: Record<string, (url: URL) => string> = {
  wrapped: (url) => makeWrapper(url, 'inner'),
  endless: (url) => makeWrapper(url, 'endless'),
  empty: () => makeVast(''),
  broken: () => '<VAST version="3.0"><Ad id="broken"><InLine></Ad>',
  minute: (url) => makeVast(makeInlineAd(clock, url.origin)),
  ...adKindAnswers,
  ...adExtraAnswers,
  ...pageAdAnswers,
  ownvideo: ({ origin }) =>
    writeAd(origin).replace(`${origin}/ads/tea.mp4`, `${origin.replace('127.0.0.1', 'localhost')}/watch?v=zvAdBefore`),
  nofile: (url) => makeVast(makeInlineAd({ ...findAd(url), clip: 'gone' as Ad['clip'] }, url.origin)),
};

/** The server of an advertiser, on another host than the pages. It answers ad tags, serves clips and takes reports. */
export class AdServer {
  private readonly clips = new Map<string, Clip>();

  constructor(private readonly dir: string) {}

  answer({ url, headers }: ReceivedRequest): Answer {
    // Paths outside /ads/ stand for the parent company's own ad servers, which only answer ad tags.
    if (!url.pathname.startsWith('/ads/')) return answerTag(url);
    const name = url.pathname.slice('/ads/'.length);
    if (name === 'track') return pixel;
    if (name === 'tag') return answerTag(url);
    if (name === 'advertiser') return answerAdvertiser(url);
    if (name === 'banner') return keepForAnHour(answerBanner(url));
    const clip = /^(tea|rails|clock)\.mp4$/.test(name) && this.readClip(name);
    return clip ? keepForAnHour(answerBytes({ ...clip, type: 'video/mp4' }, headers)) : notFound;
  }

  private readClip(name: string): Clip {
    // The ad "clock" uses a file of the sample clip.
    const file = path.join(this.dir, name === 'clock.mp4' ? '../media/18.mp4' : name);
    const clip = this.clips.get(name) ?? { data: readFileSync(file), changedAt: statSync(file).mtimeMs };
    this.clips.set(name, clip);
    return clip;
  }
}

function keepForAnHour(answer: Answer): Answer {
  return { ...answer, headers: { ...answer.headers, 'Cache-Control': 'max-age=3600' } };
}

function answerTag(url: URL): Answer {
  const name = url.searchParams.get('name') ?? '';
  const make = Object.hasOwn(answersByName, name) ? answersByName[name] : undefined;
  const xml = make ? make(url) : makeVast(makeInlineAd(findAd(url), url.origin));
  return { status: 200, type: 'text/xml; charset=utf-8', body: writeAdXml(xml) };
}

function findAd({ searchParams }: URL): Ad {
  const position = searchParams.get('vpos') ?? '';
  return Object.hasOwn(adsByPosition, position) ? adsByPosition[position] : tea;
}

function answerAdvertiser({ searchParams }: URL): Answer {
  const ad = Object.values(adsByPosition).find(({ id }) => id === searchParams.get('ad'));
  return ad ? makePage(ad.title, '<p>The page of an advertiser.</p>') : notFound;
}

/** Returns a complete answer to an ad tag. */
export const writeAd = (origin: string) => makeVast(makeInlineAd(tea, origin));

function makeVast(ads: string): string {
  return `<VAST version="3.0">${ads}</VAST>`;
}

function makeInlineAd({ id, title, clip, duration, skipAfter, isViewCounted }: Ad, origin: string): string {
  // Because of "label", the player adds how visible the ad was.
  const reports = isViewCounted ? `${id}&label=local` : id;
  return `
<Ad id="${id}"><InLine>
  <AdSystem version="1.0">Local ads</AdSystem>
  <AdTitle>${escapeText(title)}</AdTitle>
  ${makePings(origin, reports)}
  <Creatives><Creative id="${id}-video" sequence="1">
    <Linear${skipAfter ? ` skipoffset="${skipAfter}"` : ''}>
      <Duration>${duration}</Duration>
      ${makeTrackingEvents(origin, reports, skipAfter ? ['skip'] : [])}
      <VideoClicks>
        <ClickThrough><![CDATA[${origin}/ads/advertiser?ad=${id}]]></ClickThrough>
        <ClickTracking>${makeTrackingUrl(origin, reports, 'click')}</ClickTracking>
      </VideoClicks>
      <MediaFiles>
        <MediaFile id="1" delivery="progressive" type="video/mp4" width="640" height="360" bitrate="130">
          <![CDATA[${origin}/ads/${clip}.mp4]]>
        </MediaFile>
      </MediaFiles>
    </Linear>
  </Creative></Creatives>
  ${isViewCounted ? makeViewExtension(origin, reports) : ''}
</InLine></Ad>`;
}

/**
 * Makes an answer that contains no ad, but refers the player to the answer `name`. It adds addresses for reports about
 * that ad.
 */
function makeWrapper({ origin, searchParams }: URL, name: string): string {
  const query = new URLSearchParams(searchParams);
  query.set('name', name);
  return makeVast(`
<Ad id="wrapper"><Wrapper>
  <AdSystem>Local wrappers</AdSystem>
  <VASTAdTagURI><![CDATA[${origin}/ads/tag?${query}]]></VASTAdTagURI>
  ${makePings(origin, 'wrapper')}
  <Creatives><Creative><Linear>${makeTrackingEvents(origin, 'wrapper')}</Linear></Creative></Creatives>
</Wrapper></Ad>`);
}

function makeViewExtension(origin: string, id: string): string {
  const events = ['measurable_impression', 'viewable_impression'].map((event) => makeTracking(origin, id, event));
  return `<Extensions><Extension type="view"><CustomTracking>${events.join('')}</CustomTracking></Extension></Extensions>`;
}

function makePings(origin: string, id: string): string {
  return `<Error>${makeTrackingUrl(origin, id, 'error', '&code=[ERRORCODE]')}</Error>
  <Impression id="1">${makeTrackingUrl(origin, id, 'impression')}</Impression>`;
}

/** Lists addresses for reports on an ad's events. `more`: events besides `trackedEvents`. */
function makeTrackingEvents(origin: string, id: string, more: string[] = []): string {
  const events = [...trackedEvents, ...more].map((event) => makeTracking(origin, id, event));
  return `<TrackingEvents>${events.join('')}</TrackingEvents>`;
}

const makeTracking = (origin: string, id: string, event: string) =>
  `<Tracking event="${event}">${makeTrackingUrl(origin, id, event)}</Tracking>`;

function makeTrackingUrl(origin: string, id: string, event: string, more = ''): string {
  return `<![CDATA[${origin}/ads/track?ad=${id}&event=${event}${more}]]>`;
}
