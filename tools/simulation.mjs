// Prepares the simulated visits: bundles them, and the player that they play.
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import esbuild from 'esbuild';
import { makeTemporaryFolder, projectDir } from './folders.mjs';

/** Bundles the simulation, because Node itself can't run TypeScript. Returns the file. */
export async function bundleSimulation() {
  const outfile = path.join(makeTemporaryFolder('simulation'), 'simulation.mjs');
  const entryPoints = [path.join(projectDir, 'simulation/index.ts')];
  await esbuild.build({ entryPoints, outfile, bundle: true, platform: 'node', format: 'esm' });
  return outfile;
}

/** @param {string} file @returns {Promise<typeof import('../simulation')>} */
export const loadSimulation = (file) => import(pathToFileURL(file).href);

/**
 * Bundles the player in this project, or in another clone of it, without what only browsers need. Returns the script.
 * @param {Record<string, string>} partFiles For each name that the simulation uses, its file. @param {string} [clone]
 */
export async function bundleSimulatedPlayer(partFiles, clone = projectDir) {
  const { outputFiles } = await esbuild.build({
    stdin: {
      contents: Object.entries(partFiles)
        .map(([name, file]) => `export { ${name} } from './src/${file}';`)
        .join('\n'),
      resolveDir: path.resolve(clone),
    },
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'player',
    define: { globalThis: 'window', LOCAL_SERVICE: 'undefined', BUILD_NAME: '"simulated"', MODULE_BYTES: '{}' },
    target: 'es2022',
  });
  return outputFiles[0].text;
}
