import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';

const declaration = /\bprivate (?:(?:static|readonly|async|get|set|override) )*(\w+)/g;
const comments = /^\s*(?:\/\/|\/?\*).*$/gm;
/** Where a class reads its own members. */
const ownMember = /\bthis\s*[?!]?\.\s*\w+/g;
const ownMembers = /\{([\w\s,]*)\}\s*=\s*this\b(?!\.)/g;
const letters = Array.from('abcdefghijklmnopqrstuvwxyz');

/**
 * Short names for what only its class can see, as esbuild takes them: the same in all scripts, which share classes. A name
 * that stands for anything else as well stays as it is.
 * @param {string} srcDir
 */
export function shortenPrivateNames(srcDir) {
  const files = readdirSync(srcDir, { recursive: true, encoding: 'utf8' }).filter((file) => file.endsWith('.ts'));
  const code = files.map((file) => readFileSync(path.join(srcDir, file), 'utf8').replace(comments, '')).join('\n');
  const privateNames = new Set(Array.from(code.matchAll(declaration), ([, name]) => name));
  const otherCode = code.replace(declaration, '').replace(ownMember, '').replace(ownMembers, '');
  const otherNames = new Set(otherCode.match(/\w+/g));
  const names = [...privateNames].filter((name) => !otherNames.has(name));
  const pairs = letters.flatMap((first) => letters.map((second) => first + second));
  const short = [...pairs, ...pairs.flatMap((pair) => letters.map((letter) => pair + letter))].filter(
    (name) => !otherNames.has(name) && !privateNames.has(name),
  );
  return {
    mangleProps: new RegExp(`^(?:${names.join('|')})$`),
    mangleCache: Object.fromEntries(names.map((name, i) => [name, short[i]])),
  };
}
