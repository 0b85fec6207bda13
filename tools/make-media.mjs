// @ts-nocheck This script is seldom run, and ffmpeg itself checks the arguments.
// Makes the sample clip of the local service, with ffmpeg: every format of one video, its preview sheets and posters, and
// service/media/formats.json, which describes them. All files are committed: run this only to change them.
import { execFile } from 'node:child_process';
import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { promisify } from 'node:util';
import { projectDir } from './build.mjs';
import { describeFile, findCodec, fragmentedMp4 } from './media-files.mjs';

const run = promisify(execFile);
const mediaDir = path.join(projectDir, 'service/media');
const seconds = 60;
const fps = 25;
const font = '/usr/share/fonts/truetype/dejavu/DejaVuSansMono-Bold.ttf';

/**
 * The clip's video formats. Their bitrates differ so clearly that the player can choose among them by the measured
 * speed of the network.
 */
const videoFormats = [
  { itag: 160, codec: 'h264', width: 256, height: 144, kbps: 30 },
  { itag: 133, codec: 'h264', width: 426, height: 240, kbps: 44 },
  { itag: 134, codec: 'h264', width: 640, height: 360, kbps: 64 },
  { itag: 135, codec: 'h264', width: 854, height: 480, kbps: 92 },
  { itag: 136, codec: 'h264', width: 1280, height: 720, kbps: 140 },
  { itag: 137, codec: 'h264', width: 1920, height: 1080, kbps: 210 },
  { itag: 264, codec: 'h264', width: 2560, height: 1440, kbps: 310 },
  { itag: 243, codec: 'vp9', width: 640, height: 360, kbps: 50 },
  { itag: 244, codec: 'vp9', width: 854, height: 480, kbps: 75 },
  { itag: 247, codec: 'vp9', width: 1280, height: 720, kbps: 115 },
  { itag: 399, codec: 'av1', width: 1920, height: 1080, kbps: 40 },
];
/** The encoder for each codec, with all its options except for the bitrate. */
const encoders = {
  h264: ['libx264', '-preset', 'slow', '-sc_threshold', 0],
  vp9: ['libvpx-vp9', '-row-mt', 1, '-cpu-used', 4],
  av1: ['libsvtav1', '-preset', 8],
};
const audioFormats = [
  { itag: 140, codec: 'aac', kbps: 32 },
  { itag: 251, codec: 'opus', kbps: 24 },
];
const progressiveFormat = { itag: 18, width: 640, height: 360, kbps: 80 };
const storyboardLevels = [
  { width: 48, height: 27, columns: 10, rows: 10, frames: 100, everyMs: 0, name: 'default' },
  { width: 160, height: 90, columns: 5, rows: 5, frames: 30, everyMs: 2000, name: 'M$M' },
];
const posters = [
  { name: 'default', width: 120 },
  { name: 'mqdefault', width: 320 },
  { name: 'hqdefault', width: 480 },
  { name: 'sddefault', width: 640 },
  { name: 'hq720', width: 1280 },
];

/**
 * Returns the ffmpeg filter for the picture. It shows another colour every ten seconds, a clock, the name of the
 * quality, and a bar that crosses the picture once a second.
 */
function picture({ width, height }, label) {
  const size = `s=${width}x${height}:r=${fps}:d=${seconds}`;
  const text = (content, size, y) =>
    `drawtext=fontfile=${font}:text='${content}':fontcolor=white:fontsize=${Math.round(height * size)}:x=(w-tw)/2:y=h*${y}`;
  const colours = ['0x1d3557', '0x2a6f4e', '0x7a3b69', '0x8a4f1d', '0x31606b', '0x5b3a8c'];
  const slots = colours.map(
    (colour, i) => `drawbox=c=${colour}:t=fill:enable='between(t,${i * 10},${i * 10 + 9.999})'`,
  );
  return [
    `color=c=black:${size}[back]`,
    `color=c=0xf4a261:s=${even(width / 12)}x${even(height / 24)}:r=${fps}:d=${seconds}[bar]`,
    `[back]${slots.join(',')},${text('%{pts\\:hms}', 0.16, 0.3)},${text(label, 0.12, 0.55)}[clock]`,
    `[clock][bar]overlay=x='mod(t,1)*(W-w)':y=H*0.8,format=yuv420p`,
  ].join(';');
}

/** The sound: a tone that changes its pitch every second. */
const sound = `aevalsrc=0.2*sin(2*PI*t*(330+110*mod(floor(t)\\,4))):s=48000:d=${seconds}`;
const even = (value) => Math.max(2, 2 * Math.round(value / 2));

const ffmpeg = (...args) => run('ffmpeg', ['-v', 'error', '-y', ...args.map(String)], { cwd: mediaDir });
const exact = ['-fflags', '+bitexact', '-flags', '+bitexact', '-map_metadata', '-1'];

async function makeVideo({ itag, codec, width, height, kbps }) {
  const label = codec === 'h264' ? `${height}p` : `${height}p ${codec.toUpperCase()}`;
  const source = ['-f', 'lavfi', '-i', picture({ width, height }, label)];
  const encoder = ['-c:v', ...encoders[codec], '-b:v', `${kbps}k`, '-g', 4 * fps, '-keyint_min', 4 * fps];
  const container = codec === 'vp9' ? ['-f', 'webm', '-dash', 1, '-cues_to_front', 1] : fragmentedMp4;
  const file = `${itag}.${codec === 'vp9' ? 'webm' : 'mp4'}`;
  const takesTwoPasses = codec !== 'av1';
  const log = `pass-${itag}`;
  const pass = (number) => (takesTwoPasses ? ['-pass', number, '-passlogfile', log] : []);
  if (takesTwoPasses) await ffmpeg(...source, ...encoder, ...pass(1), '-f', 'null', '-');
  await ffmpeg(...source, ...encoder, ...container, ...pass(2), ...exact, file);
  await Promise.all(['-0.log', '-0.log.mbtree'].map((end) => rm(path.join(mediaDir, log + end), { force: true })));
  return describeFile(path.join(mediaDir, file), seconds, {
    itag,
    size: `${width}x${height}`,
    fps,
    quality_label: `${height}p`,
  });
}

async function makeAudio({ itag, codec, kbps }) {
  const file = `${itag}.${codec === 'opus' ? 'webm' : 'mp4'}`;
  const output =
    codec === 'opus'
      ? ['-c:a', 'libopus', '-f', 'webm', '-cluster_time_limit', 4000, '-cues_to_front', 1]
      : ['-c:a', 'aac', ...fragmentedMp4, '-frag_duration', 4_000_000];
  await ffmpeg('-f', 'lavfi', '-i', sound, '-b:a', `${kbps}k`, ...output, ...exact, file);
  return describeFile(path.join(mediaDir, file), seconds, { itag });
}

async function makeProgressive({ itag, width, height, kbps }) {
  const inputs = ['-f', 'lavfi', '-i', picture({ width, height }, `${height}p file`), '-f', 'lavfi', '-i', sound];
  const codecs = ['-c:v', 'libx264', '-profile:v', 'baseline', '-b:v', `${kbps}k`, '-g', 4 * fps, '-c:a', 'aac'];
  await ffmpeg(...inputs, ...codecs, '-b:a', '32k', '-movflags', '+faststart', ...exact, `${itag}.mp4`);
  const data = await readFile(path.join(mediaDir, `${itag}.mp4`));
  const type = `video/mp4; codecs="${findCodec(data)}, mp4a.40.2"`;
  return { itag, file: `${itag}.mp4`, type, quality: 'medium', size: `${width}x${height}` };
}

async function makeImages() {
  const clip = ['-i', '136.mp4'];
  for (const [level, { width, height, columns, rows, frames, everyMs, name }] of storyboardLevels.entries()) {
    const rate = everyMs ? 1000 / everyMs : frames / seconds;
    // Each image file ("sheet") contains columns × rows frames. The last one only contains the rest.
    for (let sheet = 0, first = 0; first < frames; sheet++, first += columns * rows) {
      const held = Math.min(columns * rows, frames - first);
      const filters = [
        // With `round=up`, each frame shows exactly its own time.
        `fps=${rate}:round=up`,
        `trim=start_frame=${first}:end_frame=${first + held}`,
        `scale=${width}:${height}`,
        `tile=${Math.min(columns, held)}x${Math.ceil(held / columns)}`,
      ];
      const file = `storyboard-${level}-${name.replace('$M', sheet)}.jpg`;
      await ffmpeg(...clip, '-vf', filters.join(), '-frames:v', 1, '-q:v', 6, file);
    }
  }
  for (const { name, width } of posters) {
    await ffmpeg('-ss', 12, ...clip, '-frames:v', 1, '-vf', `scale=${width}:-2`, '-q:v', 5, `${name}.jpg`);
  }
}

await rm(mediaDir, { recursive: true, force: true });
await mkdir(mediaDir, { recursive: true });
const adaptive = await Promise.all([...videoFormats.map(makeVideo), ...audioFormats.map(makeAudio)]);
const progressive = [await makeProgressive(progressiveFormat)];
await makeImages();
const storyboard = storyboardLevels.map(({ width, height, frames, columns, rows, everyMs, name }) =>
  [width, height, frames, columns, rows, everyMs, name, ''].join('#'),
);
const lastModified = `${Date.now()}000`;
await writeFile(
  path.join(mediaDir, 'formats.json'),
  `${JSON.stringify({ seconds, lastModified, adaptive, progressive, storyboard }, null, 2)}\n`,
);
for (const { file, bitrate } of adaptive) {
  const { size } = await stat(path.join(mediaDir, file));
  console.log(file, Math.round(size / 1024), 'KiB', Math.round(bitrate / 1000), 'kbit/s declared');
}
