// Checks that the player never gives an unchecked address to a frame, link, window or script: each must come from one
// of the functions below. Ad servers, uploaders and host pages write many of these addresses, and an address can
// contain a script, which would run with the player's rights.
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { API } from 'typescript/sync';
import { projectDir, srcDir } from './folders.mjs';

/** The functions, each with the types whose addresses must come from it. @type {[guard: string, types: RegExp][]} */
const guards = [
  ['toWebUrl', /^HTMLIFrameElement$/],
  ['passScriptUrl', /^HTML(Script|Object|Embed)Element$/],
  ['sanitizeUrl', /^(HTML(Anchor|Area|Base|Form|Button|Input|)Element|(SVGA)?Element|Location|Document|Window\b.*)$/],
];
const addressNames = /^(src|srcdoc|href|data|action|formaction|location)$/i;
/** These files aren't checked, because they contain the functions themselves. */
const exempt = ['base/net/safe-urls.ts', 'base/dom/trusted-texts.ts'];

/** @typedef {any} Node Each kind of node in the syntax tree has a type of its own. */
/** @typedef {[target: Node, name: string, value: Node]} Write */

const api = new API({ cwd: projectDir });
const snapshot = api.createSnapshot({ openProjects: [path.join(projectDir, 'tsconfig.json')] });
const [{ checker, program }] = snapshot.getProjects();
const faults = readdirSync(srcDir, { recursive: true, encoding: 'utf8' })
  .filter((file) => /(?<!\.test|\.d)\.ts$/.test(file) && !exempt.includes(file))
  .flatMap(checkFile);
api.close();
if (faults.length > 0) console.error(faults.join('\n'));
process.exitCode = faults.length > 0 ? 1 : 0;

/** @param {string} file */
function checkFile(file) {
  const text = readFileSync(path.join(srcDir, file), 'utf8');
  // Returns early for most files: without one of these words, a file sets no address.
  if (!/\b(src|srcdoc|href|data|action|formAction|location|open)\b/i.test(text)) return [];
  return listWrites(program.getSourceFile(path.join(srcDir, file))).flatMap(([target, name, value]) => {
    const guard = addressNames.test(name) && findGuard(target);
    if (!guard || isPassed(value, guard, text)) return [];
    const line = text.slice(0, value.end).split('\n').length;
    return `src/${file}:${line}: ${guard}() must pass this address.`;
  });
}

/**
 * Lists the properties and attributes that this part of the code sets, in any way. @param {Node} node @returns
 * {Write[]}
 */
function listWrites(node) {
  /** @type {Write[]} */
  const writes = [];
  node.forEachChild((/** @type {Node} */ child) => void writes.push(...listWrites(child)));
  const { arguments: values = [], expression, left, operatorToken, right } = node;
  const [target, method] = [expression?.expression, expression?.name?.text ?? ''];
  if (/^[^=!<>]*=$/.test(operatorToken?.getText() ?? '')) {
    // A name without an object before it, as in `location = …`, is a property of the page.
    writes.push([left.expression ?? left, (left.name ?? left.argumentExpression ?? left).text, right]);
  } else if (/^setAttribute(NS)?$/.test(method)) {
    writes.push([target, values[values.length - 2].text, values[values.length - 1]]);
  } else if (target?.text === 'Object' && method === 'assign') {
    for (const { initializer, name } of values[1].properties ?? [])
      writes.push([values[0], name?.text, initializer ?? name]);
  } else if (/^(open|assign|replace)$/.test(method) && values.length > 0) {
    writes.push([target, 'location', values[0]]);
  }
  return writes;
}

/** @param {Node} target */
function findGuard(target) {
  const type = checker.getNonNullableType(checker.getTypeAtLocation(target));
  const names = checker.typeToString(type).split(' | ');
  return guards.find(([, types]) => names.some((name) => types.test(name)))?.[0];
}

/**
 * Returns whether the address comes from the function that must check it, directly or as a constant. @param {Node}
 * value @param {string} guard @param {string} text
 */
function isPassed(value, guard, text) {
  const written = value.getText();
  // Addresses of links may also come from `toWebUrl`, although that is meant for frames.
  const functions = guard === 'sanitizeUrl' ? [guard, 'toWebUrl'] : [guard];
  const isFrom = (/** @type {string} */ name) =>
    written.startsWith(`${name}(`) || text.includes(`const ${written} = ${name}(`);
  // Also allows addresses that begin with the service's protocol or with "#".
  return functions.some(isFrom) || /^`(\$\{serviceProtocol\}:|#)/.test(written);
}
