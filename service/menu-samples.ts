import type { AdaptiveFormat, SampleExtras } from './catalogue';

/** The cameras among which the viewer can choose. Each is a video of its own, whose thumbnail the menu shows. */
const cameras: Record<string, string>[] = [
  { id: 'zvCameras', title: 'On the stage' },
  { id: 'zvSampleVp9', title: 'From the left', thumbnail_url: '/vi/zvMore00002/default.jpg' },
  {
    id: 'zvSampleOne',
    title: 'From the last row, behind the tallest of all guests',
    thumbnail_url: '/vi/zvMore00009/default.jpg',
  },
];

export const menuSamples: ({ id: string; title: string } & SampleExtras)[] = [
  {
    id: 'zvCameras',
    title: 'Clock with three cameras',
    info: { multifeed_metadata_list: cameras.map((camera) => new URLSearchParams(camera).toString()).join(',') },
  },
  { id: 'zvSubtitles', title: 'Clock that asks for subtitles', info: { cc_contribute: '1' } },
];

/** Adds a German audio track. It has the same sound as the English one. */
export function addGermanTrack(formats: readonly AdaptiveFormat[]): AdaptiveFormat[] {
  const german = { name: 'German', audio_track_id: 'de.1', isDefault: 0, xtags: 'lang=de' };
  return formats.flatMap((format) => (format.size ? [format] : [format, { ...format, ...german }]));
}
