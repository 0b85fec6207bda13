import { execFile } from 'node:child_process';
import { createRequire } from 'node:module';
import path from 'node:path';
import { promisify } from 'node:util';
import esbuild from 'esbuild';

const terser = createRequire(import.meta.url).resolve('terser/bin/terser');
const run = promisify(execFile);

/**
 * Bundles the scripts that every video needs. Terser makes them about 3 % smaller than esbuild does.
 * @param {esbuild.BuildOptions} options @param {boolean} [isQuick] Leaves out Terser.
 */
export async function bundle(options, isQuick = false) {
  const { metafile } = await esbuild.build({ ...options, metafile: true });
  if (!options.minify || isQuick) return;
  const scripts = Object.keys(metafile?.outputs ?? {}).filter((file) => file.endsWith('.js'));
  await Promise.all(scripts.map((file) => shrink(path.resolve(options.absWorkingDir ?? '', file))));
}

/** Runs Terser in a process of its own, so that all scripts are shrunk at the same time. @param {string} file */
async function shrink(file) {
  const { dir: cwd, base } = path.parse(file);
  // Keeps the comment in the first line, which tells browsers how to compile the script. Writes only ASCII characters,
  // because some servers don't name the file's encoding.
  const format = ['--comments', '/^# all/', '--format', 'ascii_only=true'];
  const sourceMap = ['--source-map', `content='${base}.map',url='${base}.map',includeSources`];
  const args = [base, '-c', 'passes=2,inline=1', '-m', '--ecma', '2017', ...format, ...sourceMap, '-o', base];
  await run(process.execPath, [terser, ...args], { cwd });
}
