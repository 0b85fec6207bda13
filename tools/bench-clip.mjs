// Makes the clips for measurements with ffmpeg. Each clip is made once, when it is first needed. Its preview images are
// those of the sample clip.
import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { projectDir } from './build.mjs';
import { declareDuration, describeFile } from './media-files.mjs';
import { giveUp } from './set-up.mjs';

/**
 * @param {string} folder @param {number} seconds
 * @param {(folder: string) => Promise<{ adaptive: object[], progressive: object[] }>} make Writes the files and describes them.
 */
export async function provideClip(folder, seconds, make) {
  const list = path.join(folder, 'formats.json');
  if (existsSync(list)) return;
  console.log('Making the clip ...');
  rmSync(folder, { recursive: true, force: true });
  const sample = path.join(projectDir, 'service/media');
  cpSync(sample, folder, { recursive: true, filter: (name) => !/\.(mp4|webm)$/.test(name) });
  const { storyboard } = JSON.parse(readFileSync(list, 'utf8'));
  rmSync(list);
  const formats = await make(folder);
  writeFileSync(list, JSON.stringify({ seconds, lastModified: `${Date.now()}000`, ...formats, storyboard }));
}

/** @param {string} folder @param {string[]} args */
export function runFfmpeg(folder, ...args) {
  try {
    execFileSync('ffmpeg', ['-v', 'error', '-y', ...args], { cwd: folder, stdio: ['ignore', 'ignore', 'inherit'] });
  } catch (error) {
    const isMissing = /** @type {NodeJS.ErrnoException} */ (error).code === 'ENOENT';
    giveUp(isMissing ? 'The clip is made with ffmpeg: install the package "ffmpeg".' : "ffmpeg can't make the clip.");
  }
}

/** @param {string} folder @param {number} seconds @param {number} itag @param {Record<string, unknown>} [properties] */
export async function describeClipFile(folder, seconds, itag, properties) {
  const file = path.join(folder, `${itag}.mp4`);
  await declareDuration(file, seconds);
  return describeFile(file, seconds, { itag, ...properties });
}
