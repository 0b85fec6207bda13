import { getAddresses } from './addresses';
import { sampleVideoId, type Video } from './catalogue';
import { describePosters, getPosterUrl } from './video-info';

const eventId = 'localEventId0000000000';

/** Player arguments that host pages may set in the address of the frame. */
const publicArguments = [
  'autonav',
  'autoplay',
  'c',
  'cc_lang_pref',
  'cc_load_policy',
  'color',
  'controls',
  'disablekb',
  'embed_config',
  'end',
  'fs',
  'list',
  'modestbranding',
  'mute',
  'playlist',
  'showinfo',
  'start',
];

/**
 * Returns the language that the page's address names, such as "de" or "de_AT". The player's own texts stay English, as
 * this service has no translations.
 */
function getLanguage({ searchParams }: URL): string {
  const language = searchParams.get('hl')?.replace('-', '_') ?? '';
  return /^[a-z]{2,3}(_\w+)?$/i.test(language) ? language : 'en_US';
}

/**
 * Returns the arguments that repeat a video. The player repeats only playlists, so a single video becomes a playlist of
 * one.
 */
function describeLoop(query: URLSearchParams, videoId: string) {
  if (query.get('loop') !== '1') return {};
  return { loop: '1', playlist: query.get('playlist') ?? (query.has('list') ? undefined : videoId) };
}

/** Describes the viewer, who is signed in if the address contains `authuser`. This service has only one account. */
function describeViewer(url: URL) {
  const { searchParams } = url;
  if (!searchParams.has('authuser')) return {};
  return {
    authuser: searchParams.get('authuser'),
    user_display_name: 'Sam Sample',
    user_display_image: getPosterUrl(getAddresses(url).images, sampleVideoId, 'default'),
  };
}

/**
 * Arguments that the player can do without. `fflags` makes it load some modules only after the first video frame, and
 * repeat a request for the video's information that gets no answer for 10 seconds.
 */
function describeMore(url: URL, videoId: string, video: Video | undefined, referrer: string | undefined) {
  const { pages, images, stats } = getAddresses(url);
  return {
    loaderUrl: referrer,
    vss_host: new URL(stats).host,
    BASE_ZV_URL: `${pages}/`,
    privembed: '1',
    fflags: ['web_player_defer_modules=true', 'html5_get_video_info_timeout_ms=10000', video?.flags]
      .filter(Boolean)
      .join('&'),
    ...(video && { title: video.title, ...describePosters(images, videoId) }),
  };
}

interface PageFacts {
  url: URL;
  videoId: string;
  video?: Video;
  referrer?: string;
  playerUrl: string;
  hasModule: (name: string) => boolean;
  /** If true, leaves out the arguments that the player can do without. */
  isPlain?: boolean;
}

/** Returns the page's settings. `PLAYER_CONFIG` holds those of the player. */
export function describePage({ url, videoId, video, referrer, playerUrl, hasModule, isPlain }: PageFacts) {
  const { searchParams: query } = url;
  const given = (name: string) => query.get(name) ?? undefined;
  const language = getLanguage(url);
  return {
    PLAYER_CONFIG: {
      args: {
        video_id: videoId,
        is_embed: '1',
        el: 'embedded',
        ...Object.fromEntries(publicArguments.map((name) => [name, given(name)])),
        ...describeLoop(query, videoId),
        ...describeViewer(url),
        hl: language,
        cr: 'US',
        eventid: eventId,
        fflags: video?.flags,
        // Modules that aren't built are switched off, because the player would request scripts that don't exist.
        rel: hasModule('endscreen') ? undefined : '0',
        enablecastapi: hasModule('remote') ? undefined : '0',
        corewire_api_key: 'local-key',
        corewire_api_version: 'v1',
        // Without this argument, iPhones show the video in their own fullscreen player.
        playsinline: '1',
        ...(!isPlain && describeMore(url, videoId, video, referrer)),
        ...video?.playerArgs,
      },
      assets: { js: `${playerUrl}/base.js`, css: `${playerUrl}/base.css` },
      attrs: { id: 'video-player' },
      html5: true,
    },
    ENABLE_JS_API: query.get('enablejsapi') === '1',
    WIDGET_ID: given('widgetid'),
    POST_MESSAGE_ORIGIN: given('origin'),
    EVENT_ID: eventId,
    VISITOR_DATA: 'localVisitorData',
    ROOT_VE_TYPE: 1,
    EXPERIMENT_FLAGS: video?.pageFlags ?? {},
    COREWIRE_API_KEY: 'local-key',
    COREWIRE_API_VERSION: 'v1',
    COREWIRE_CONTEXT_CLIENT_NAME: 'WEB',
    COREWIRE_CONTEXT_CLIENT_VERSION: '1.0',
    COREWIRE_CONTEXT_HL: language.split('_')[0],
    COREWIRE_CONTEXT_GL: 'US',
  };
}
