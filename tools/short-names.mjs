import { readdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';

/** Public names in these files aren't shortened, because pages and the scripts of other builds use them. */
const sharedFiles = new RegExp(
  `^(?:${[
    ...['embed', 'scripts', 'modules/remote', 'modules/annotations/widgets', 'videodata/video-data'],
    ...['media/format-set', 'media/format-sources', 'media/language-tracks', 'media/manifest/stream-manifest'],
  ].join('|')})\\b`,
);
/** Finds files that put something into the page. Public names in these files aren't shortened. */
const sharing = /\b(?:set|adopt)PageGlobal\b/;

const comments = /^\s*(?:\/\/|\/?\*).*$/gm;
const texts = /'[^'\n]*'|`[^`\n]*`/g;
const privateMembers = /\bprivate (?:(?:static|readonly|async|get|set|override) )*(\w+)/g;
/** Finds the places where a class uses its own members. */
const ownMembers = /\bthis\s*[?!]?\.\s*\w+|\{[\w\s,]*\}\s*=\s*this\b(?!\.)/g;
const classes = /^(?:export )?(?:abstract )?class (?!.*\}$)[\s\S]*?^\}/gm;
const methods = /^ {2}(?:(?:protected|static|override|abstract|async|get|set) |\*)*(\w+)(?=[(<])/gm;
const anyMembers = /\.\s*\w+/g;
const letters = Array.from('abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ');

/**
 * Returns short names for the methods and accessors of classes and for all private members, as options for esbuild. All
 * scripts of a build use the same ones, because they share classes; the next build has others. A member keeps its name if
 * - browsers have a member of this name, too;
 * - the name occurs in a file that pages or other builds share;
 * - it is also a text, or names anything but a member: interfaces and records may describe data from outside.
 * @param {string} srcDir
 */
export function shortenNames(srcDir) {
  /** @type {Set<string>} */
  const members = new Set();
  const take = (/** @type {string} */ _, /** @type {string} */ name) => {
    members.add(name);
    return '';
  };
  const rest = readPlatformTypes();
  for (const { file, code } of readFiles(srcDir, /(?<!\.test)\.ts$/)) {
    const others = code.replace(privateMembers, take).replace(ownMembers, '');
    const isShared = sharedFiles.test(file) || sharing.test(code);
    if (isShared) rest.push(others);
    else rest.push(others.replace(classes, (body) => body.replace(methods, take)).replace(anyMembers, ''));
    rest.push(...(code.match(texts) ?? []));
  }
  const otherNames = new Set(rest.join('\n').match(/\w+/g));
  const names = [...members].filter((name) => !otherNames.has(name));
  const pairs = letters.flatMap((first) => letters.map((second) => first + second));
  const short = [...pairs, ...pairs.flatMap((pair) => letters.map((letter) => pair + letter))].filter(
    (name) => !otherNames.has(name) && !members.has(name),
  );
  return {
    // esbuild is several times faster if the names are sorted.
    mangleProps: new RegExp(`^(?:${[...names].sort().join('|')})$`),
    mangleCache: Object.fromEntries(names.map((name, i) => [name, short[i]])),
  };
}

function readPlatformTypes() {
  const compiler = `@typescript/typescript-${process.platform}-${process.arch}/package.json`;
  const folder = path.join(createRequire(import.meta.url).resolve(compiler), '../lib');
  return readFiles(folder, /^lib\.(?:dom|es).*\.ts$/).map(({ code }) => code);
}

/** Returns the files' code without comments. @param {string} folder @param {RegExp} wanted */
function readFiles(folder, wanted) {
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((file) => wanted.test(file));
  return files.map((file) => ({ file, code: readFileSync(path.join(folder, file), 'utf8').replace(comments, '') }));
}
