import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { mkdir, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { gzipSync } from 'node:zlib';
import esbuild from 'esbuild';
import { bundle } from './bundle.mjs';
import { projectDir, srcDir } from './folders.mjs';
import { listBundledFiles, listSharedNames, lookUpSharedNames, withSharedValues } from './shared-names.mjs';
import { shortenNames } from './short-names.mjs';
import { buildStyleSheets } from './style-sheets.mjs';

export { projectDir };

/** Scripts that work without the player core. */
const pageScripts = ['player_api', 'www-widgetapi', 'www-embed-player', 'www-embed-player-rest'];
/** The text of these scripts is written into their pages. */
const inlineScripts = ['early-request', 'test-frame', 'test'];
const moduleScripts = [
  'ux',
  'menus',
  'captions',
  'annotations_module',
  'endscreen',
  'remote',
  'ad',
  'reports',
  'manifests',
];

/** Scripts for pages that only the local service has. */
const localPageScripts = {
  'widget-script': 'service/widget-script.ts',
  'toolkit-script': 'service/ads/toolkit-script.ts',
};

/**
 * Code before and after the core and each module. If a script is requested several times, only the first response may
 * run: `src/base/net/page-files.ts` marks the script elements of the other requests, and this code checks the mark. The
 * code uses a block, because a function would cost memory.
 */
const unlessLoaded = ['if(!(document.currentScript||{dataset:{}}).dataset.loaded){', '}'];

/**
 * With this first line, Chrome compiles a whole script in the background while it loads. Without the line, it compiles
 * each function at its first call. Chrome also compiles several scripts at once: that is why the core has several
 * parts.
 */
const compileAhead = '//# allFunctionsCalledOnLoad\n';

/**
 * The parts of the core, lowest layers first. Each part contains those files of its layers that no earlier part
 * contains.
 */
const coreLayers = [
  { name: 'core-media', layers: /^src\/(base|ui|media)\// },
  { name: 'core-streaming', layers: /^src\/(?!player\/|scripts\/)/ },
  { name: 'core-player', layers: /./ },
];
/**
 * The name of the script that contains the whole core. Pages request it by this name, and so do older and newer
 * versions of the script in the player's frame.
 */
const wholeCore = 'base';

const { version } = JSON.parse(await readFile(path.join(projectDir, 'package.json'), 'utf8'));
/**
 * Identifies a build. Each build has a folder of its own, because browsers cache scripts for long, and scripts of
 * different builds don't fit together.
 */
const sourceHash = hashSources();
export const playerFolder = `player-${version}-${sourceHash}`;

function hashSources() {
  const sources = readdirSync(srcDir, { recursive: true, encoding: 'utf8' })
    .filter((file) => /(?<!\.test)\.(ts|css|svg|png)$/.test(file))
    .map((file) => path.join('src', file));
  const tools = ['build', 'bundle', 'shared-names', 'short-names', 'style-sheets'].map((name) => `tools/${name}.mjs`);
  const hash = createHash('sha256');
  for (const file of ['package-lock.json', ...tools, ...sources.sort()]) {
    hash.update(readFileSync(path.join(projectDir, file)));
  }
  return hash.digest('hex').slice(0, 8);
}

/** @type {ReturnType<typeof shortenNames> | undefined} */
let shortNames;
/**
 * Returns the short names of classes' members. All scripts of a build use the same ones, because they share classes.
 */
const getShortNames = () => (shortNames ??= shortenNames(srcDir));

/**
 * @typedef {object} BuildSettings
 * @property {string} outdir
 * @property {string} [localService] Origin of the local service. Without it, the player is built for the real service.
 * @property {boolean} [minify]
 * @property {boolean} [isQuick] Builds faster, but leaves the scripts a little larger.
 */

/**
 * Builds everything that the service and the host page hand out.
 * @param {Partial<BuildSettings>} [settings]
 */
export async function build({ outdir = path.join(projectDir, 'build'), minify = true, ...others } = {}) {
  const settings = { outdir, minify, ...others };
  const { localService, isQuick } = settings;
  // Finds new short names, because the sources may have changed since the last build.
  shortNames = undefined;
  const pageOptions = { ...baseOptions(settings), outdir };
  const playerDir = path.join(outdir, playerFolder);
  await mkdir(playerDir, { recursive: true });
  await Promise.all([
    removeOldBuilds(playerDir),
    bundle({ ...pageOptions, entryPoints: pageScripts.map(getEntryFile), banner: { js: compileAhead } }, isQuick),
    bundle({ ...pageOptions, entryPoints: inlineScripts.map(getEntryFile) }, isQuick).then(() => writeHostPage(outdir)),
    // These scripts aren't minified: the short names are chosen for the code in src/, and might break them.
    localService &&
      esbuild.build({ ...baseOptions({ ...settings, minify: false }), entryPoints: localPageScripts, outdir }),
    buildStyleSheets(playerDir, minify).then(() =>
      buildPlayer({ ...settings, outdir: playerDir }, getEntryFile('base'), moduleScripts.map(getEntryFile), true),
    ),
  ]);
}

/**
 * Removes old builds, but only a day after the next build was made: until then, open pages may request their scripts.
 */
async function removeOldBuilds(/** @type {string} */ playerDir) {
  const now = Date.now();
  const outdir = path.dirname(playerDir);
  await utimes(playerDir, now / 1000, now / 1000);
  const builds = readdirSync(outdir)
    .filter((name) => name.startsWith('player-'))
    .map((name) => ({ folder: path.join(outdir, name), time: statSync(path.join(outdir, name)).mtimeMs }))
    .sort((a, b) => b.time - a.time);
  const old = builds.filter((_, i) => i > 0 && builds[i - 1].time < now - 86_400_000);
  await Promise.all(old.map(({ folder }) => rm(folder, { recursive: true })));
}

/**
 * Builds the player core and its module scripts. What the core already holds isn't bundled again: a module script
 * looks it up in the page, so that both sides share classes and state.
 * @param {BuildSettings} settings
 * @param {string} core
 * @param {string[]} modules
 * @param {boolean} [isLayered] Whether the core is divided into several scripts.
 */
export async function buildPlayer(settings, core, modules, isLayered = false) {
  const [start, end] = unlessLoaded;
  const options = { ...baseOptions(settings), banner: { js: start }, footer: { js: end } };
  // Puts "use strict" before the block, because inside a block it has no effect.
  const banner = { js: `"use strict";${start}` };
  const moduleOptions = { ...options, banner, entryPoints: modules, outdir: settings.outdir };
  const parts = await divideCore({ ...options, entryPoints: [core] }, moduleOptions, isLayered);

  const plugins = parts.map(({ forModules, shared, values }) => lookUpSharedNames(forModules, shared, values));
  const isControls = (/** @type {string} */ entry) => path.parse(entry).name === 'ux';
  const controlsBanner = { js: compileAhead + banner.js };
  const controls = { ...moduleOptions, plugins, entryPoints: modules.filter(isControls), banner: controlsBanner };
  await Promise.all([
    bundle(controls, settings.isQuick),
    esbuild.build({ ...moduleOptions, plugins, entryPoints: modules.filter((entry) => !isControls(entry)) }),
  ]);

  const moduleBytes = Object.fromEntries(modules.map((entry) => measureModule(settings.outdir, entry)));
  const define = { ...options.define, MODULE_BYTES: JSON.stringify(moduleBytes) };
  const scripts = parts.map(({ name, shared, values }, i) => ({
    ...options,
    ...(isLayered && runInTurn(name, parts[i - 1]?.name)),
    define,
    stdin: withSharedValues(i < parts.length - 1 ? getEntryFile(name) : core, shared, values),
    outfile: path.join(settings.outdir, `${name}.js`),
    plugins: parts.slice(0, i).map(({ held, shared, values }) => lookUpSharedNames(held, shared, values)),
  }));
  await Promise.all(scripts.map((script) => bundle(script, settings.isQuick)));
  if (isLayered) await joinCore(settings.outdir);
}

/** Writes the whole core as a single script, for pages and scripts that don't know its parts. @param {string} outdir */
async function joinCore(outdir) {
  let text = '';
  const sections = coreLayers.map(({ name }) => {
    const offset = { line: text.split('\n').length - 1, column: 0 };
    text += readFileSync(path.join(outdir, `${name}.js`), 'utf8').replace(/\/\/# sourceMappingURL=.*\n?$/, '');
    return { offset, map: JSON.parse(readFileSync(path.join(outdir, `${name}.js.map`), 'utf8')) };
  });
  const files = {
    [`${wholeCore}.js`]: `${text}//# sourceMappingURL=${wholeCore}.js.map\n`,
    [`${wholeCore}.js.map`]: JSON.stringify({ version: 3, sections }),
  };
  await Promise.all(Object.entries(files).map(([name, content]) => writeFile(path.join(outdir, name), content)));
}

/**
 * Divides the core into scripts. In the result, `held` lists a script's files, and `shared` what other scripts import
 * from them. `forModules` lists the files whose exports module scripts read from this script, instead of bundling the
 * files again.
 * @typedef {import('./shared-names.mjs').SharedNames} SharedNames
 * @typedef {{ name: string, held: Set<string>, forModules: Set<string>, shared: SharedNames, values: string }} CorePart
 * @param {esbuild.BuildOptions} options @param {esbuild.BuildOptions} moduleOptions @param {boolean} isLayered
 */
async function divideCore(options, moduleOptions, isLayered) {
  const coreFiles = await listBundledFiles(options);
  const forModules = await listSharedNames(moduleOptions, coreFiles);
  const [core] = /** @type {string[]} */ (options.entryPoints);
  const whole = { ...options, entryPoints: undefined, stdin: withSharedValues(core, forModules, 'all') };
  const files = await listBundledFiles(whole);
  /** @type {CorePart[]} */
  const parts = [];
  for (const { name, layers } of isLayered ? coreLayers : [{ name: wholeCore, layers: /./ }]) {
    const held = new Set([...files].filter((file) => layers.test(file)));
    for (const file of held) files.delete(file);
    const shared = files.size ? await listSharedNames(whole, held) : [];
    const isNew = (/** @type {SharedNames[0]} */ { file, name }) =>
      held.has(file) && !shared.some((other) => other.file === file && other.name === name);
    shared.push(...forModules.filter(isNew));
    const known = new Set([...held].filter((file) => coreFiles.has(file)));
    parts.push({ name, held, forModules: known, shared, values: nameLayer(name) });
  }
  return parts;
}

/** Page global with the values that a core script shares. Each build has its own. @param {string} name */
const nameLayer = (name) => `zvlayers.${name.replace('-', '_')}_${sourceHash}`;

/**
 * Code around a part of the core. The parts load in any order: each waits for the one below it, then starts the one
 * above. `src/embed/core-loader.ts` reads the mark "_come" to see which parts have loaded.
 * @param {string} name @param {string} [below]
 */
function runInTurn(name, below) {
  const [start, end] = unlessLoaded;
  const wake = `${nameLayer(name)}_next`;
  const run = below ? `${nameLayer(below)}?run():${nameLayer(below)}_next=run` : 'run()';
  return {
    banner: { js: `${compileAhead}${start}window.zvlayers=window.zvlayers||{};const run=()=>{` },
    footer: { js: `${wake}&&${wake}()};${nameLayer(name)}_come=1;${run}${end}` },
  };
}

/**
 * Returns a module's name, and the compressed size of its script and style sheet.
 * @param {string} outdir @param {string} entry @returns {[string, number]}
 */
function measureModule(outdir, entry) {
  const { name } = path.parse(entry);
  const files = ['js', 'css'].map((type) => path.join(outdir, `${name}.${type}`)).filter((file) => existsSync(file));
  return [name, files.reduce((sum, file) => sum + gzipSync(readFileSync(file)).length, 0)];
}

/** @param {BuildSettings} settings @returns {esbuild.BuildOptions} */
function baseOptions({ localService, minify }) {
  return {
    absWorkingDir: projectDir,
    bundle: true,
    format: 'iife',
    target: ['chrome64', 'firefox60', 'safari11.1'],
    // By default, esbuild replaces these features because of faults in old versions of Safari. Our code doesn't meet
    // these faults, and the replacement would be costly or impossible.
    supported: { destructuring: true, 'template-literal': true },
    minify,
    ...(minify && getShortNames()),
    sourcemap: true,
    legalComments: 'none',
    logLevel: 'silent',
    define: {
      // Replaces the name globalThis, which the oldest web views don't know.
      globalThis: 'window',
      // Replaces these names by shorter ones with the same value.
      'Number.NaN': 'NaN',
      'Number.POSITIVE_INFINITY': 'Infinity',
      'Number.parseFloat': 'parseFloat',
      'Number.parseInt': 'parseInt',
      LOCAL_SERVICE: localService ? JSON.stringify(localService) : 'undefined',
      BUILD_NAME: JSON.stringify(sourceHash),
    },
  };
}

/** @param {string} name Of a shipped script. */
function getEntryFile(name) {
  return path.join(srcDir, 'scripts', `${name}.ts`);
}

/** Writes the page's scripts into its text, so that none can get lost on the way. @param {string} outdir */
async function writeHostPage(outdir) {
  const page = await readFile(path.join(srcDir, 'scripts/test.html'), 'utf8');
  const inline = page.replace(
    /<script src="(.*?)">/g,
    (_, name) => `<script>${readFileSync(path.join(outdir, name), 'utf8')}`,
  );
  await writeFile(path.join(outdir, 'test.html'), inline);
}

/** Bundles and imports the local service: Node itself can't run TypeScript. @param {string} outdir */
export async function loadService(outdir) {
  const outfile = path.join(outdir, 'service.mjs');
  const entryPoints = [path.join(projectDir, 'service/index.ts')];
  await esbuild.build({ entryPoints, outfile, bundle: true, platform: 'node', format: 'esm', sourcemap: 'inline' });
  return import(pathToFileURL(outfile).href);
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  const start = performance.now();
  try {
    await build({ localService: process.env.LOCAL_SERVICE });
    console.log(`Built in ${Math.round(performance.now() - start)} ms.`);
  } catch (error) {
    console.error(error instanceof Error ? error.message : error);
    process.exitCode = 1;
  }
}
