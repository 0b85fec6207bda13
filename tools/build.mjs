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

/** Scripts that stand alone in their page. The player core is `base`; the module scripts extend it. */
const pageScripts = ['player_api', 'www-widgetapi', 'www-embed-player', 'www-embed-player-rest'];
/** They stand in the text of their pages. */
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

/** The scripts of pages that only the local service has. */
const localPageScripts = {
  'widget-script': 'service/widget-script.ts',
  'toolkit-script': 'service/ads/toolkit-script.ts',
};

/**
 * Stands around the core and each module. Of several requests for one script the page needs only the first answer:
 * `src/base/net/page-files.ts` marks the elements of the others. A function instead of the block would cost memory.
 */
const unlessLoaded = ['if(!(document.currentScript||{dataset:{}}).dataset.loaded){', '}'];

/**
 * Chrome compiles all of a script that begins with this line while it comes in, beside the page, instead of each function in
 * the page when it is first called. It does so for several scripts at once: as one script the core would come later, and so
 * would the first picture.
 */
const compileAhead = '//# allFunctionsCalledOnLoad\n';

/**
 * The core stands on the layers below it. The first of its parts holds what it can of what the core uses, each further one
 * what it can of the rest.
 */
const coreLayers = [
  { name: 'core-media', layers: /^src\/(base|ui|media)\// },
  { name: 'core-streaming', layers: /^src\/(?!player\/|scripts\/)/ },
  { name: 'core-player', layers: /./ },
];
/** Pages name the core's script, and other builds of the frame's script ask for it, by this name. */
const wholeCore = 'base';
/**
 * The frame's script of the release before, which browsers may have kept, also asks for these and waits for a mark of each.
 * Nothing else needs them: they can go with the next release.
 */
const oldParts = ['media', 'streaming'];
const markOldPart = (/** @type {string} */ name) => `(window.zvlayers=window.zvlayers||{}).${name}=1;\n`;

const { version } = JSON.parse(await readFile(path.join(projectDir, 'package.json'), 'utf8'));
/** Browsers keep scripts for long, and those of one build fit only each other: each build has a folder of its own. */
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
/** All scripts of a build have the same: they share classes. */
const getShortNames = () => (shortNames ??= shortenNames(srcDir));

/**
 * @typedef {object} BuildSettings
 * @property {string} outdir
 * @property {string} [localService] Origin of the local service; without it the player belongs to the real one.
 * @property {boolean} [minify]
 * @property {boolean} [isQuick] Leaves the scripts a little larger, for whoever waits for them.
 */

/**
 * Builds everything that the service and the host page hand out.
 * @param {Partial<BuildSettings>} [settings]
 */
export async function build({ outdir = path.join(projectDir, 'build'), minify = true, ...others } = {}) {
  const settings = { outdir, minify, ...others };
  const { localService, isQuick } = settings;
  // The sources may have changed since the last build.
  shortNames = undefined;
  const pageOptions = { ...baseOptions(settings), outdir };
  const playerDir = path.join(outdir, playerFolder);
  await mkdir(playerDir, { recursive: true });
  await Promise.all([
    removeOldBuilds(playerDir),
    bundle({ ...pageOptions, entryPoints: pageScripts.map(getEntryFile), banner: { js: compileAhead } }, isQuick),
    bundle({ ...pageOptions, entryPoints: inlineScripts.map(getEntryFile) }, isQuick).then(() => writeHostPage(outdir)),
    // Their own names aren't known to those who shorten the player's.
    localService &&
      esbuild.build({ ...baseOptions({ ...settings, minify: false }), entryPoints: localPageScripts, outdir }),
    buildStyleSheets(playerDir, minify).then(() =>
      buildPlayer({ ...settings, outdir: playerDir }, getEntryFile('base'), moduleScripts.map(getEntryFile), true),
    ),
  ]);
}

/** Pages that are open still ask for scripts of their own build: those stay for a day after the next one. */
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
 * @param {boolean} [isLayered] Whether the layers below the core become scripts of their own.
 */
export async function buildPlayer(settings, core, modules, isLayered = false) {
  const [start, end] = unlessLoaded;
  const options = { ...baseOptions(settings), banner: { js: start }, footer: { js: end } };
  // Inside the block the modules' own directive has no effect.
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

/** The core in one script, whole once it has run: for whoever doesn't know its parts. @param {string} outdir */
async function joinCore(outdir) {
  let text = '';
  const sections = coreLayers.map(({ name }) => {
    const offset = { line: text.split('\n').length - 1, column: 0 };
    text += readFileSync(path.join(outdir, `${name}.js`), 'utf8').replace(/\/\/# sourceMappingURL=.*\n?$/, '');
    return { offset, map: JSON.parse(readFileSync(path.join(outdir, `${name}.js.map`), 'utf8')) };
  });
  const files = {
    [`${wholeCore}.js`]: `${text}${markOldPart(wholeCore)}//# sourceMappingURL=${wholeCore}.js.map\n`,
    [`${wholeCore}.js.map`]: JSON.stringify({ version: 3, sections }),
    ...Object.fromEntries(oldParts.map((name) => [`${name}.js`, markOldPart(name)])),
  };
  await Promise.all(Object.entries(files).map(([name, content]) => writeFile(path.join(outdir, name), content)));
}

/**
 * A script of the core, with its files and what it hands over of them. `forModules` are those that modules look up there:
 * what the core has only on behalf of a module is that one's own.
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

/** Page global for what a script of the core holds. What a page has of another build must not serve. @param {string} name */
const nameLayer = (name) => `zvlayers.${name.replace('-', '_')}_${sourceHash}`;

/**
 * Stands around a part of the core. They come in any order: each waits for the one below it, and wakes the one above. The
 * mark tells `src/embed/core-loader.ts` that it has come.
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

/** The script and its looks, as they travel. @param {string} outdir @param {string} entry @returns {[string, number]} */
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
    target: ['chrome64', 'safari11.1'],
    // Old Safari's faults with these don't touch ordinary code, and lowering them is impossible or costs bytes.
    supported: { destructuring: true, 'template-literal': true },
    minify,
    ...(minify && getShortNames()),
    sourcemap: true,
    legalComments: 'none',
    logLevel: 'silent',
    define: {
      // The oldest web views don't know the name globalThis.
      globalThis: 'window',
      // The same by shorter names.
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

/** The page's script stands in it: what comes at all comes whole. @param {string} outdir */
async function writeHostPage(outdir) {
  const page = await readFile(path.join(srcDir, 'scripts/test.html'), 'utf8');
  const inline = page.replace(
    /<script src="(.*?)">/g,
    (_, name) => `<script>${readFileSync(path.join(outdir, name), 'utf8')}`,
  );
  await writeFile(path.join(outdir, 'test.html'), inline);
}

/** The local service is written in TypeScript, which Node can't run by itself. @param {string} outdir */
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
