import { type Answer, notFound } from './answers';
import { writeFormat1, writeFormat2, writeFormat3, writeLines, writeWebVtt } from './caption-files';
import type { AdaptiveFormat, SampleExtras } from './catalogue';
import { SEGMENT_SECONDS } from './live-source';
import type { ReceivedRequest } from './received-request';

export interface Track {
  lang: string;
  name: string;
  kind?: 'asr';
  second: string;
  /** The second part of each line, which makes it longer than a small player is wide. */
  rest: string;
  /** Whether there are two speakers, each with a colour and a place. */
  isStyled?: boolean;
  /** Numbers of the caption formats that the track list names. */
  formats: string;
}

const english = {
  lang: 'en',
  name: 'English',
  second: 'Second',
  rest: 'and this line is so long that a small player has to break it into several rows',
};

const tracks: Track[] = [
  { ...english, formats: '1' },
  {
    lang: 'de',
    name: 'German',
    second: 'Sekunde',
    rest: 'und diese Zeile ist so lang, dass ein kleiner Player sie auf mehrere Zeilen verteilt',
    isStyled: true,
    formats: '1,2',
  },
  {
    lang: 'ar',
    name: 'Arabic',
    second: 'الثانية',
    rest: 'وهذا السطر طويل جدا حتى إن المشغل الصغير يقسمه إلى عدة أسطر',
    formats: '1,2,3',
  },
  { ...english, kind: 'asr', formats: '1,2,3' },
];

const translations = [
  { lang: 'fr', name: 'French', original: 'Français' },
  { lang: 'he', name: 'Hebrew', original: 'עברית' },
];

/** /api/timedtext: returns a track in the requested format, or the list of all tracks. */
export function answerCaptions({ url: { searchParams: query } }: ReceivedRequest): Answer {
  if (query.get('type') === 'list')
    return { status: 200, type: 'text/xml; charset=utf-8', body: writeTrackList(query) };
  const track = tracks.find(({ lang, kind = '' }) => lang === query.get('lang') && kind === (query.get('kind') ?? ''));
  const translation = translations.find(({ lang }) => lang === query.get('tlang'));
  if (!track || (query.get('tlang') && !translation)) return notFound;
  const lines = writeLines(track, translation ? ` (${translation.name})` : '');
  const format = query.get('fmt')?.replace('srv', '');
  if (format === 'vtt') return { status: 200, type: 'text/vtt; charset=utf-8', body: writeWebVtt(track, lines) };
  const write = format === '3' ? writeFormat3 : format === '2' ? writeFormat2 : writeFormat1;
  return { status: 200, type: 'text/xml; charset=utf-8', body: write(track, lines) };
}

function writeTrackList(query: URLSearchParams): string {
  const listed = tracks
    .filter(({ kind }) => !kind || query.get('asrs') === '1')
    .map(({ lang, name, kind = '', formats }, id) => {
      const names = `lang_code="${lang}" lang_translated="${name}" lang_default="${id === 0}"`;
      return `<track id="${id}" name="" kind="${kind}" ${names} cantran="true" formats="${formats}" vss_id="${getVssId(lang, kind)}"/>`;
    });
  const targets = query.get('tlangs') === '1' ? translations : [];
  const listedTargets = targets.map(({ lang, name, original }, id) => {
    return `<target id="${id}" lang_code="${lang}" lang_translated="${name}" lang_original="${original}"/>`;
  });
  return `<tracks>${[...listed, ...listedTargets].join('\n')}</tracks>`;
}

const getVssId = (lang: string, kind = '') => `${kind && 'a'}.${lang}`;

/** Which captions a sample shows by default. */
export interface CaptionOptions {
  visibility?: 'ON';
  /** Index of the track whose captions every viewer sees. */
  forcedCaptionTrackIndex?: number;
}

/** The part of the player's response that lists the tracks. */
export function describeCaptions(origin: string, id: string, options: CaptionOptions): object {
  const captionTracks = tracks.map(({ lang, name, kind }) => ({
    baseUrl: `${origin}/api/timedtext?${new URLSearchParams({ v: id, lang, ...(kind && { kind }) })}`,
    name: { simpleText: kind ? `${name} (auto-generated)` : name },
    languageCode: lang,
    kind,
    vssId: getVssId(lang, kind),
    isTranslatable: true,
  }));
  return {
    playerCaptionsTracklistRenderer: {
      captionTracks,
      // The German sound has the same captions as the original one.
      audioTracks: [options, { audioTrackId: 'de.3' }].map((mapping) => ({
        captionTrackIndices: tracks.map((_, i) => i),
        ...mapping,
      })),
      translationLanguages: translations.map(({ lang, name }) => ({
        languageCode: lang,
        languageName: { simpleText: name },
      })),
      defaultAudioTrackIndex: 0,
    },
  };
}

export const captionSamples: ({ id: string; title: string } & SampleExtras)[] = [
  {
    id: 'zvTimedText',
    title: 'Clock whose captions the service lists',
    info: { ttsurl: '/api/timedtext?hl=en_GB', cc_asr: 1 },
  },
  { id: 'zvForcedText', title: 'Clock with captions for everybody', captions: { forcedCaptionTrackIndex: 1 } },
  { id: 'zvTextOn', title: 'Clock that starts with captions', captions: { visibility: 'ON' } },
  {
    id: 'zvNativeText',
    title: "Clock with captions in the browser's own controls",
    playerArgs: { use_native_controls: '1' },
    captions: {},
  },
];

/** The captions of a live stream. Like its video and sound they come in segments, which are made on request. */
export const liveCaptions: AdaptiveFormat = {
  itag: 386,
  file: '',
  type: 'text/mp4',
  bitrate: 1000,
  clen: 0,
  init: '',
  index: '',
  caption_display_name: 'English',
  caption_vss_id: '.en',
  caption_language_code: 'en',
  target_duration_sec: SEGMENT_SECONDS,
};
