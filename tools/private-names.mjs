import { readdirSync, readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import esbuild from 'esbuild';

/** Properties of others don't begin with one of these and go on with one of those. */
const firstLetters = '$_ABCDEFGHIJKLMNOPQRSTUVWXYZ';
const otherLetters = 'abcdefghijklmnopqrstuvwxyz0123456789_';
const declaration = /\bprivate (?:(?:static|override|readonly|async|get|set) )*\*?(\w+)/g;

/** What else in a file could be a property of that name: it would lose its name as well. */
const otherUses = [
  (/** @type {string} */ name) => `\\.${name}\\b`,
  (/** @type {string} */ name) => `['"\`]${name}['"\`]`,
  (/** @type {string} */ name) => `\\b${name}\\??:`,
  (/** @type {string} */ name) => `[{,]\\s*${name}\\s*[,}]`,
  (/** @type {string} */ name) =>
    `^\\s*(?:(?:static|override|readonly|async|get|set|protected|abstract) )*\\*?${name}\\s*[(<=;]`,
];

/** The private members that a file alone can name, and only through `this`. @param {string} text */
function listPrivateNames(text) {
  const names = new Set(Array.from(text.matchAll(declaration), ([, name]) => name));
  const rest = text
    .replace(/^\s*(\/?\*|\/\/).*$/gm, '')
    .replace(declaration, '#')
    .replace(/\bthis\??\.\w+/g, '#')
    .replace(/\{[^{}]*\} = this;/g, '#');
  return [...names].filter((name) => !otherUses.some((use) => new RegExp(use(name), 'm').test(rest)));
}

/** Two characters for the first thousand, then three. @param {number} i */
function makeShortName(i) {
  let name = firstLetters[i % firstLetters.length];
  for (let rest = Math.floor(i / firstLetters.length); rest >= 0; rest = Math.floor(rest / otherLetters.length) - 1) {
    name += otherLetters[rest % otherLetters.length];
  }
  return name;
}

/**
 * Private members get names of two or three characters, the same in all scripts: a twentieth less for thin networks to carry.
 * @param {string} srcDir
 * @returns {esbuild.Plugin}
 */
export function shortenPrivateNames(srcDir) {
  /** @type {Map<string, string[]>} */
  const namesByFile = new Map();
  /** @type {Map<string, number>} */
  const uses = new Map();
  for (const name of readdirSync(srcDir, { recursive: true, encoding: 'utf8' }).sort()) {
    if (!name.endsWith('.ts') || name.endsWith('.test.ts')) continue;
    const file = path.join(srcDir, name);
    const text = readFileSync(file, 'utf8');
    // An enum's values stand where they are used only if the bundler itself reads it.
    if (/^(export )?(const )?enum /m.test(text)) continue;
    const names = listPrivateNames(text);
    if (names.length > 0) namesByFile.set(file, names);
    // The first picture waits for the core alone: its names come first.
    const weight = /^(ads|controls|modules)\b/.test(name) ? 1 : 100;
    for (const own of names) uses.set(own, (uses.get(own) ?? 0) + weight * text.split(own).length);
  }
  const sorted = [...uses].sort(([, a], [, b]) => b - a);
  const shortNames = new Map(sorted.map(([name], i) => [name, makeShortName(i)]));

  /** @type {Map<string, Promise<esbuild.OnLoadResult>>} */
  const results = new Map();
  /** @param {string} file @param {string[]} names @returns {Promise<esbuild.OnLoadResult>} */
  const shorten = async (file, names) => {
    const { code } = await esbuild.transform(await readFile(file, 'utf8'), {
      loader: 'ts',
      sourcefile: path.basename(file),
      sourcemap: 'inline',
      mangleProps: new RegExp(`^(${names.join('|')})$`),
      mangleCache: Object.fromEntries(names.map((name) => [name, shortNames.get(name) ?? false])),
      tsconfigRaw: { compilerOptions: { useDefineForClassFields: false, verbatimModuleSyntax: true } },
    });
    return { contents: code, loader: 'js' };
  };
  return {
    name: 'shorten-private-names',
    setup({ onLoad }) {
      onLoad({ filter: /\.ts$/, namespace: 'file' }, ({ path: file }) => {
        const names = namesByFile.get(file);
        if (!names) return undefined;
        const result = results.get(file) ?? shorten(file, names);
        results.set(file, result);
        return result;
      });
    },
  };
}
