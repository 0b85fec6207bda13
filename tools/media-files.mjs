// Functions for the scripts that make clips for the local service: options for ffmpeg, and the entries in formats.json.
import { readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';

/** Makes ffmpeg write an MP4 file whose fragments each start with a key frame, with an index at the beginning. */
export const fragmentedMp4 = [
  '-movflags',
  '+frag_keyframe+empty_moov+default_base_moof+global_sidx+skip_trailer+negative_cts_offsets',
];

/**
 * Writes a fragmented file's duration, which ffmpeg leaves open: without it, browsers decode on a single core.
 * @param {string} file
 * @param {number} seconds
 */
export async function declareDuration(file, seconds) {
  const data = await readFile(file);
  const header = data.indexOf('mvhd');
  const timescale = data.readUInt32BE(header + 16);
  data.writeUInt32BE(seconds * timescale, header + 20);
  await writeFile(file, data);
}

/** @param {string} file @param {number} seconds @param {Record<string, unknown>} properties */
export async function describeFile(file, seconds, properties) {
  const data = await readFile(file);
  const { init, index } = file.endsWith('.mp4') ? findMp4Ranges(data) : findWebmRanges(data);
  return {
    ...properties,
    file: path.basename(file),
    type: findMimeType(file, data, 'size' in properties),
    bitrate: Math.round((data.length * 8 * 1.1) / seconds),
    clen: data.length,
    init: init.join('-'),
    index: index.join('-'),
  };
}

/** @param {string} file @param {Buffer} data @param {boolean} isVideo */
function findMimeType(file, data, isVideo) {
  const container = file.endsWith('.mp4') ? 'mp4' : 'webm';
  if (isVideo) return `video/${container}; codecs="${container === 'mp4' ? findCodec(data) : 'vp9'}"`;
  return `audio/${container}; codecs="${container === 'mp4' ? 'mp4a.40.2' : 'opus'}"`;
}

/** Reads the codec's profile and level, which follow the version in the "avcC" or "av1C" box. @param {Buffer} data */
export function findCodec(data) {
  const start = data.indexOf('avcC') + 5;
  if (start > 4) return `avc1.${data.toString('hex', start, start + 3)}`;
  const [profileAndLevel, flags] = data.subarray(data.indexOf('av1C') + 5);
  const level = String(profileAndLevel & 31).padStart(2, '0');
  return `av01.${profileAndLevel >> 5}.${level}${flags & 128 ? 'H' : 'M'}.${flags & 64 ? '10' : '08'}`;
}

/** @param {Buffer} data */
function findMp4Ranges(data) {
  const boxes = [];
  for (let start = 0; start < data.length; start += data.readUInt32BE(start)) {
    boxes.push({ type: data.toString('latin1', start + 4, start + 8), start });
  }
  const sidx = boxes.findIndex(({ type }) => type === 'sidx');
  const types = boxes.map(({ type }) => type).join(' ');
  if (!/^ftyp moov sidx( moof mdat)+$/.test(types)) throw new Error(`Unexpected boxes: ${types}`);
  return { init: [0, boxes[sidx].start - 1], index: [boxes[sidx].start, boxes[sidx + 1].start - 1] };
}

/** @param {Buffer} data */
function findWebmRanges(data) {
  const cues = data.indexOf(Buffer.from('1c53bb6b', 'hex'), findWebmTracks(data));
  const cluster = data.indexOf(Buffer.from('1f43b675', 'hex'), cues);
  if (cues < 0 || cluster < 0) throw new Error('The index must come before the first cluster.');
  return { init: [0, cues - 1], index: [cues, cluster - 1] };
}

/** Finds the second place with the element's id: the first is in the table of contents. @param {Buffer} data */
function findWebmTracks(data) {
  const id = Buffer.from('1654ae6b', 'hex');
  return data.indexOf(id, data.indexOf(id) + 4);
}
