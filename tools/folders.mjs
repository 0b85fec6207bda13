import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { fileURLToPath } from 'node:url';

export const projectDir = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '..');
export const srcDir = path.join(projectDir, 'src');

/** @type {string[]} */
const temporaryFolders = [];
process.on('exit', () => {
  // Retries, because programs that have just been killed may still be writing.
  for (const folder of temporaryFolders) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

/** Creates a folder that is deleted when this process exits. @param {string} name */
export function makeTemporaryFolder(name) {
  const folder = mkdtempSync(path.join(tmpdir(), `zuvio-${name}-`));
  temporaryFolders.push(folder);
  return folder;
}
