import path from 'node:path';
import esbuild from 'esbuild';
import { projectDir } from './folders.mjs';

/** @param {esbuild.BuildOptions} options */
export async function listBundledFiles(options) {
  const result = await esbuild.build({
    ...options,
    outfile: undefined,
    outdir: projectDir,
    sourcemap: false,
    write: false,
    metafile: true,
  });
  const files = Object.values(result.metafile.outputs).flatMap((output) => Object.entries(output.inputs));
  return new Set(files.filter(([, { bytesInOutput }]) => bytesInOutput > 0).map(([file]) => file));
}

/**
 * Lists what scripts import from files that another script already contains (`held`). That script shares these values
 * in the order of this list.
 * @typedef {{ file: string, name: string }[]} SharedNames
 * @param {esbuild.BuildOptions} options
 * @param {Set<string>} held
 * @returns {Promise<SharedNames>}
 */
export async function listSharedNames(options, held) {
  const settings = { ...options, format: /** @type {const} */ ('esm'), minify: false, sourcemap: false };
  const { outputFiles } = await esbuild.build({ ...settings, write: false, plugins: [lookUpSharedNames(held)] });
  /** @type {Set<string>} */
  const found = new Set();
  for (const { text } of outputFiles ?? []) {
    for (const [, list, file] of text.matchAll(/^import \{([^}]*)\} from "shared:(.*)";$/gm)) {
      for (const item of list.split(',')) found.add(`${file} ${item.trim().split(' ')[0]}`);
    }
  }
  return [...found].sort().map((entry) => {
    const [file, name] = entry.split(' ');
    return { file, name };
  });
}

/**
 * Makes a plugin for esbuild. A file that another script already holds isn't bundled again: its exports are read from a
 * page global.
 * @param {Set<string>} held Files that the other script holds.
 * @param {SharedNames} [shared] What is imported from them. If this isn't set, the imports stay as they are.
 * @param {string} [values] The page global.
 * @returns {esbuild.Plugin}
 */
export function lookUpSharedNames(held, shared, values = 'unnamed') {
  return {
    name: 'look-up-shared-names',
    setup({ onResolve, onLoad, resolve }) {
      onResolve({ filter: /^\./ }, async ({ path: imported, pluginData, ...options }) => {
        if (pluginData === 'resolving') return undefined;
        const resolved = await resolve(imported, { ...options, pluginData: 'resolving' });
        const name = path.relative(projectDir, resolved.path);
        // Leaves all other files to esbuild: for files that a plugin resolves, it would ignore tsconfig.json.
        if (resolved.errors.length > 0 || !held.has(name)) return undefined;
        return shared ? { path: name, namespace: values } : { path: `shared:${name}`, external: true };
      });
      // Imports the page global under a short name, because it is used hundreds of times.
      onResolve({ filter: /^values$/, namespace: values }, () => ({ path: 'values', namespace: values }));
      onLoad({ filter: /./, namespace: values }, ({ path: loaded }) => {
        if (loaded === 'values') return { contents: `export const values = ${values};` };
        // The minifier may remove functions with the mark "PURE". If a name is used, `values[…]` replaces its function.
        // If not, the whole line disappears.
        const lines = (shared ?? []).map(({ file, name }, i) =>
          file === loaded ? `export const ${name} = /* @__PURE__ */ (() => values[${i}])();` : '',
        );
        return { contents: `import { values } from 'values';\n${lines.join('\n')}` };
      });
    },
  };
}

/**
 * Returns a script's entry, with code that puts its shared values into the page global.
 * @param {string} entry @param {SharedNames} shared @param {string} values @returns {esbuild.StdinOptions}
 */
export function withSharedValues(entry, shared, values) {
  const lines = shared.length > 0 && [
    ...shared.map(({ file, name }, i) => `import { ${name} as shared${i} } from ${JSON.stringify(`./${file}`)};`),
    "import { setPageGlobal } from './src/base/page/page-globals';",
    `setPageGlobal('${values}', [${shared.map((_, i) => `shared${i}`).join(', ')}]);`,
  ];
  const contents = [`import ${JSON.stringify(entry)};`, ...(lines || [])].join('\n');
  return { contents, resolveDir: projectDir, sourcefile: `${path.parse(entry).name}-entry.ts` };
}
