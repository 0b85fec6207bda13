// Checks types and style, and runs all tests or those below the given paths. The last line of the output counts the
// tests.
import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { makeTemporaryFolder } from './folders.mjs';
import { installPackages, provideChromium } from './set-up.mjs';

process.chdir(path.resolve(path.dirname(fileURLToPath(import.meta.url)), '..'));
installPackages();
provideChromium();

const [{ passed, failed, finished }, ...checks] = await Promise.all([
  runTests(process.argv.slice(2)),
  runCheck('Type check', 'tsc', ['--noEmit']),
  runCheck('Built-ins', 'tsc', ['-p', 'tsconfig.shipped.json']),
  runCheck('Lint', 'biome', ['check', '--max-diagnostics=50']),
  runCheck('Layers', process.execPath, ['tools/check-layers.mjs']),
  runCheck('Addresses', process.execPath, ['tools/check-addresses.mjs']),
]);
if (!finished) console.error('The test run broke off: see above.');
// Fails if no test has run, as with a misspelt path.
const hasRun = passed + failed > 0;
if (finished && !hasRun) console.error('No test has this name, or lies there.');
for (const { name, succeeded, output } of checks)
  console.log(`${name}: ${succeeded ? 'passed.' : `FAILED\n${output}`}`);
console.log(`${passed} passed, ${failed} failed`);
process.exitCode = finished && hasRun && failed === 0 && checks.every(({ succeeded }) => succeeded) ? 0 : 1;

/**
 * Returns the tool's output instead of printing it, because the tests print theirs at the same time.
 * @param {string} name @param {string} tool @param {string[]} args
 */
async function runCheck(name, tool, args) {
  const { status, output } = await run(tool, args, 'pipe');
  return { name, succeeded: status === 0, output };
}

/** @param {string[]} paths */
async function runTests(paths) {
  const report = path.join(makeTemporaryFolder('tests'), 'report.json');
  try {
    const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`];
    const { status } = await run('vitest', ['run', ...reporters, ...paths], 'inherit');
    const counts = countTests(JSON.parse(readFileSync(report, 'utf8')));
    return { ...counts, finished: status === 0 || counts.failed > 0 };
  } catch {
    return { passed: 0, failed: 0, finished: false };
  }
}

/**
 * Returns how many tests have passed and failed. A file that fails before its first test counts as one failed test.
 * @param {{ numPassedTests: number, numFailedTests: number,
 *   testResults: { status: string, assertionResults: { status: string }[] }[] }} report
 */
function countTests({ numPassedTests, numFailedTests, testResults }) {
  const brokenFiles = testResults.filter(
    ({ status, assertionResults }) => status === 'failed' && !assertionResults.some((test) => test.status === 'failed'),
  );
  return { passed: numPassedTests, failed: numFailedTests + brokenFiles.length };
}

/**
 * @param {string} tool @param {string[]} args @param {'inherit' | 'pipe'} stdio
 * @returns {Promise<{ status: number | null, output: string }>}
 */
function run(tool, args, stdio) {
  return new Promise((resolve, reject) => {
    const child = spawn(path.resolve('node_modules/.bin', tool), args, { stdio });
    let output = '';
    for (const stream of [child.stdout, child.stderr])
      stream?.setEncoding('utf8').on('data', (text) => (output += text));
    child.on('error', reject);
    child.on('close', (status) => resolve({ status, output }));
  });
}
