import { execFile } from 'node:child_process';
import { createRequire } from 'node:module';
import path from 'node:path';
import { promisify } from 'node:util';
import esbuild from 'esbuild';

const terser = createRequire(import.meta.url).resolve('terser/bin/terser');
const run = promisify(execFile);

/**
 * Writes the scripts that every video needs. Terser takes another thirtieth off what esbuild makes.
 * @param {esbuild.BuildOptions} options @param {boolean} [isQuick] Without that.
 */
export async function bundle(options, isQuick = false) {
  const { metafile } = await esbuild.build({ ...options, metafile: true });
  if (!options.minify || isQuick) return;
  const scripts = Object.keys(metafile?.outputs ?? {}).filter((file) => file.endsWith('.js'));
  await Promise.all(scripts.map((file) => shrink(path.resolve(options.absWorkingDir ?? '', file))));
}

/** A process for each script: they run side by side. @param {string} file */
async function shrink(file) {
  const { dir: cwd, base } = path.parse(file);
  // Browsers read the comment in the first line. Not every server tells them a charset.
  const format = ['--comments', '/^# all/', '--format', 'ascii_only=true'];
  const sourceMap = ['--source-map', `content='${base}.map',url='${base}.map',includeSources`];
  const args = [base, '-c', 'passes=2,inline=1', '-m', '--ecma', '2017', ...format, ...sourceMap, '-o', base];
  await run(process.execPath, [terser, ...args], { cwd });
}
