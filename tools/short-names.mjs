import { readdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';

/** Pages and scripts of other builds get objects of these classes, some with an event, or give them some of theirs. */
const sharedFiles = new RegExp(
  `^(?:${[
    ...['embed', 'scripts', 'modules/remote', 'modules/annotations/widgets', 'videodata/video-data'],
    ...['media/format-set', 'media/format-sources', 'media/language-tracks', 'media/manifest/stream-manifest'],
  ].join('|')})\\b`,
);
/** So they do with what a file puts into the page. */
const sharing = /\b(?:set|adopt)PageGlobal\b/;

const comments = /^\s*(?:\/\/|\/?\*).*$/gm;
const texts = /'[^'\n]*'|`[^`\n]*`/g;
const privateMembers = /\bprivate (?:(?:static|readonly|async|get|set|override) )*(\w+)/g;
/** Where a class uses its own members. */
const ownMembers = /\bthis\s*[?!]?\.\s*\w+|\{[\w\s,]*\}\s*=\s*this\b(?!\.)/g;
const classes = /^(?:export )?(?:abstract )?class (?!.*\}$)[\s\S]*?^\}/gm;
const methods = /^ {2}(?:(?:protected|static|override|abstract|async|get|set) |\*)*(\w+)(?=[(<])/gm;
const anyMembers = /\.\s*\w+/g;
const letters = Array.from('abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ');

/**
 * Short names for the methods and accessors of classes, and for whatever is private, as esbuild takes them. All scripts of
 * a build have the same, because they share classes; the next build has others. So a name stays if it may matter elsewhere:
 * - browsers have it, too;
 * - it stands in a file that pages or other builds share;
 * - it is also a text, or the name of anything but a member: interfaces and records tell what comes from outside.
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
    // Sorted, they take esbuild a fraction of the time.
    mangleProps: new RegExp(`^(?:${[...names].sort().join('|')})$`),
    mangleCache: Object.fromEntries(names.map((name, i) => [name, short[i]])),
  };
}

function readPlatformTypes() {
  const compiler = `@typescript/typescript-${process.platform}-${process.arch}/package.json`;
  const folder = path.join(createRequire(import.meta.url).resolve(compiler), '../lib');
  return readFiles(folder, /^lib\.(?:dom|es).*\.ts$/).map(({ code }) => code);
}

/** Without their comments. @param {string} folder @param {RegExp} wanted */
function readFiles(folder, wanted) {
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((file) => wanted.test(file));
  return files.map((file) => ({ file, code: readFileSync(path.join(folder, file), 'utf8').replace(comments, '') }));
}
