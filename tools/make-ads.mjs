// @ts-nocheck This script is seldom run, and ffmpeg itself checks the arguments.
// Makes the two clips for the local service's ads, with ffmpeg. They are committed: run this only to change them.
import { execFile } from 'node:child_process';
import path from 'node:path';
import { promisify } from 'node:util';
import { projectDir } from './build.mjs';

const run = promisify(execFile);
const font = (name) => `/usr/share/fonts/truetype/dejavu/DejaVu${name}.ttf`;

/**
 * `from` and `to` are seconds within the clip. The lines at y 190 share one place, so their spans
 * must not overlap: one ends at 5.5, the next begins at 6.
 */
const clips = [
  {
    name: 'tea',
    seconds: 15,
    colours: ['0x7a2e12', '0xe08a3c', '0xf6c66b', '0xb4512a'],
    chord: [220, 277.18, 329.63],
    lines: [
      { text: 'PAPER BOAT TEA', font: 'Serif-Bold', size: 44, y: 120, from: 0, to: 15 },
      { text: 'Fold your hands around it.', font: 'Serif-Italic', size: 24, y: 190, from: 1, to: 5.5 },
      { text: 'Pour. Wait. Sail off.', font: 'Serif-Italic', size: 24, y: 190, from: 6, to: 10.5 },
      { text: 'In every harbour, from today.', font: 'Serif-Italic', size: 24, y: 190, from: 11, to: 15 },
    ],
  },
  {
    name: 'rails',
    seconds: 8,
    colours: ['0x0b1b3a', '0x16407a', '0x2b6cb0', '0x101a2c'],
    chord: [196, 246.94, 293.66],
    lines: [
      { text: 'SLOW RAILS', font: 'SansCondensed-Bold', size: 56, y: 110, from: 0, to: 8 },
      { text: 'Asleep in the city.', font: 'Sans', size: 24, y: 190, from: 0.7, to: 4 },
      { text: 'Awake by the sea.', font: 'Sans', size: 24, y: 190, from: 4.3, to: 8 },
    ],
  },
];

/** Returns the ffmpeg filter for an ad's picture: moving colours, and lines of text that fade in and out. */
function picture({ seconds, colours, lines }) {
  const stops = colours.map((colour, i) => `c${i}=${colour}`).join(':');
  const gradient = `gradients=s=640x360:r=25:d=${seconds}:speed=0.015:seed=7:nb_colors=${colours.length}:${stops}`;
  const texts = lines.map(({ text, font: name, size, y, from, to }) => {
    // Opacity rises for half a second after `from` and falls for half a second before `to`. For 1
    // to 5.5 it is 0.5 at 1.25 s, 1 from 1.5 to 5 s, and 0 outside the span, thanks to `clip`. The
    // commas are escaped because a bare one would separate two filters.
    const alpha = `clip(min((t-${from})*2\\,(${to}-t)*2)\\,0\\,1)`;
    return `drawtext=fontfile=${font(name)}:text='${text}':fontsize=${size}:fontcolor=white:alpha='${alpha}':x=(w-tw)/2:y=${y}`;
  });
  return [gradient, ...texts, 'format=yuv420p'].join(',');
}

/**
 * Adds one sine wave per note. The last factor rises during the first second and falls during the
 * last, so the clip starts and ends in silence. Three notes reach at most 0.12 × 3 / 2 = 0.18.
 */
const sound = ({ seconds, chord }) =>
  `aevalsrc='0.12*(${chord.map((hertz) => `sin(2*PI*t*${hertz})`).join('+')})*min(1\\,min(t\\,${seconds}-t))/2':s=44100:d=${seconds}`;

for (const clip of clips) {
  const inputs = ['-f', 'lavfi', '-i', picture(clip), '-f', 'lavfi', '-i', sound(clip)];
  const video = ['-c:v', 'libx264', '-profile:v', 'baseline', '-crf', '30', '-preset', 'slow', '-g', '50'];
  // `+faststart` puts the index at the front of the file, so that playback can begin before the
  // whole file has arrived.
  const output = [
    '-c:a',
    'aac',
    '-b:a',
    '32k',
    '-movflags',
    '+faststart',
    '-fflags',
    '+bitexact',
    '-map_metadata',
    '-1',
  ];
  const file = path.join(projectDir, 'service/ads', `${clip.name}.mp4`);
  // Overwrites the old clip. If ffmpeg fails, the script stops here and the remaining clips stay
  // as they were.
  await run('ffmpeg', ['-v', 'error', '-y', ...inputs, ...video, ...output, file]);
}
