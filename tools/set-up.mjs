// Installs the programs and packages that a new machine lacks. This code runs before the npm packages are installed, so
// it can't use any.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { projectDir } from './folders.mjs';

/** Prints one line and ends the process. @param {string} message @returns {never} */
export function giveUp(message) {
  console.error(message);
  process.exit(1);
}

/** Installs the npm packages, unless those in the lock file are already installed. */
export function installPackages() {
  const lock = readFileSync(path.join(projectDir, 'package-lock.json'), 'utf8');
  const stamp = path.join(projectDir, 'node_modules/.installed-lock');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return;
  console.log('Installing npm packages ...');
  const { error, status, stderr } = spawnSync('npm', ['install', '--no-audit', '--no-fund', '--no-save'], {
    cwd: projectDir,
    encoding: 'utf8',
  });
  if (error) giveUp(`The npm packages can't be installed: ${error.message}`);
  if (status !== 0) giveUp(`The npm packages can't be installed: ${findReason(stderr)}`);
  writeFileSync(stamp, lock);
}

/** Returns the first line of npm's output that says more than an error code. @param {string} output */
function findReason(output) {
  const lines = output.split('\n').map((line) => line.replace(/^npm (error|ERR!) ?/, ''));
  return lines.find((line) => line.trim() && !/^(code|errno|syscall|path|npm warn) /i.test(line)) ?? 'npm failed.';
}

/** Program names of an ordinary Chromium, which can open windows. */
const usualNames = ['chromium', 'chromium-browser', 'google-chrome'];
/**
 * For tests, `chromium-headless-shell` is preferred: it has no windows, and needs only a quarter of the processor time
 * to open a page.
 */
const testNames = ['chromium-headless-shell', ...usualNames];

/** @param {boolean} [isForTests] @returns {string | undefined} */
export function findChromium(isForTests = true) {
  if (process.env.CHROMIUM) return process.env.CHROMIUM;
  const names = isForTests ? testNames : usualNames;
  const folders = (process.env.PATH ?? '').split(path.delimiter);
  return names.flatMap((name) => folders.map((folder) => path.join(folder, name))).find((file) => existsSync(file));
}

/** Installs Chromium if it is missing and this process may do so. @param {boolean} [isForTests] */
export function provideChromium(isForTests = true) {
  const mayInstall = process.getuid?.() === 0 && existsSync('/usr/bin/apt-get');
  if (!findChromium(isForTests) && mayInstall) installChromium(isForTests ? testNames : usualNames);
  const chromium = findChromium(isForTests);
  if (!chromium) giveUp('This needs Chromium: install the package "chromium", or set CHROMIUM to its path.');
  if (!existsSync(chromium)) giveUp(`There is no Chromium at ${chromium}: set CHROMIUM to its path.`);
}

/** @param {string[]} names */
function installChromium(names) {
  console.log('Installing Chromium ...');
  runAptGet('update');
  // Tries these packages one after the other, because not every system has all of them. One is enough.
  names.some((name) => runAptGet('install', '-y', '--no-install-recommends', name));
}

/** Installs missing Debian packages if this process may do so. @param {string[]} names */
export function provideDebianPackages(names) {
  const findMissing = () => names.filter((name) => spawnSync('dpkg', ['-s', name]).status !== 0);
  const missing = findMissing();
  if (missing.length === 0) return;
  if (process.getuid?.() === 0) {
    console.log(`Installing ${missing.join(', ')} ...`);
    runAptGet('update');
    runAptGet('install', '-y', '--no-install-recommends', ...missing);
  }
  if (findMissing().length > 0) giveUp(`This needs Debian's packages ${findMissing().join(', ')}.`);
}

/** @param {string[]} args */
function runAptGet(...args) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  return spawnSync('apt-get', args, { stdio: 'ignore', env }).status === 0;
}
