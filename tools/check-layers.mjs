// Checks that each folder of src/ imports only from the folders that `layers` allows. Types may be imported from
// anywhere.
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';

/** What each folder may import from, besides itself. @type {Record<string, string[]>} */
const layers = {
  base: [],
  ui: ['base'],
  media: ['base'],
  streaming: ['base', 'media'],
  videodata: ['base', 'media', 'streaming'],
  player: ['base', 'ui', 'media', 'streaming', 'videodata'],
  controls: ['base', 'ui', 'media', 'streaming', 'videodata', 'player'],
  modules: ['base', 'ui', 'media', 'streaming', 'videodata', 'player', 'controls'],
  embed: ['base', 'media', 'streaming', 'videodata'],
  ads: ['base'],
  'ads/library': ['base'],
};

/** The folders of the ads toolkit. Each may import from those before it in this list, but none from the player. */
const toolkitFolders = ['core', 'tracking', 'model', 'creatives', 'parsing', 'display', 'ui', 'requests', 'managers'];
const toolkit = ['base', 'ui', 'ads', 'ads/library'];
for (const name of toolkitFolders) {
  layers[`ads/toolkit/${name}`] = [...toolkit];
  toolkit.push(`ads/toolkit/${name}`);
}
layers['ads/viewability'] = ['base', 'ads/library', 'ads/toolkit/core', 'ads/toolkit/tracking'];
/**
 * These folders are for pages without the service's player. The scripts that are delivered must not import from them.
 */
const standalone = ['ads/viewability/standalone', 'ads/toolkit/standalone'];
layers['ads/viewability/standalone'] = [...layers['ads/viewability'], 'ads/viewability'];
layers['ads/toolkit/standalone'] = [...toolkit, 'ads/viewability', 'ads/viewability/standalone'];
layers['ads/module'] = [...layers.modules, ...toolkit, 'ads/viewability'];

const srcDir = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '../src');
const runtimeImport = /^(?:import|export) (?!type )(?:[^'";]* from )?'(\.[^']+)'/gm;

const files = readdirSync(srcDir, { recursive: true, encoding: 'utf8' }).filter((file) => file.endsWith('.ts'));
const faults = files.flatMap((file) => {
  const layer = findLayer(file);
  // The files in scripts/ may import from all folders whose code is delivered.
  const shipped = Object.keys(layers).filter((folder) => !standalone.includes(folder));
  const allowed = layer === 'scripts' ? shipped : (layers[layer] ?? []);
  return listImportedFolders(file)
    .filter((folder) => folder !== layer && !allowed.includes(folder))
    .map((folder) => `src/${file} imports from src/${folder}/. Allowed: ${[layer, ...allowed].join(', ')}.`);
});
// Finds exported variables. They aren't allowed, because module scripts only get copies of the core's exports and
// wouldn't notice a change.
const changing = files.filter((file) => /^export (let|var) /m.test(readFileSync(path.join(srcDir, file), 'utf8')));
faults.push(...changing.map((file) => `src/${file} exports a variable: module scripts wouldn't see it change.`));
if (faults.length > 0) console.error(faults.join('\n'));
process.exitCode = faults.length > 0 ? 1 : 0;

/** @param {string} file */
function listImportedFolders(file) {
  const text = readFileSync(path.join(srcDir, file), 'utf8');
  return [...text.matchAll(runtimeImport)].map(([, target]) => findLayer(path.join(path.dirname(file), target)));
}

/** Returns the innermost folder around the file that has a rule. @param {string} file */
function findLayer(file) {
  let folder = path.dirname(file);
  while (!layers[folder] && folder.includes('/')) folder = path.dirname(folder);
  return folder;
}
