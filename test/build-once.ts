import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { TestProject } from 'vitest/node';
import { build } from '../tools/build.mjs';

declare module 'vitest' {
  export interface ProvidedContext {
    /** The player that all test files use. Its files contain `placeholder` where the address of the service belongs. */
    builtPlayer: { folder: string; placeholder: string; error: string };
  }
}

const placeholder = 'http://local-service.test';

/** Runs once before all whole-page tests. A build error doesn't stop the unit tests, which need no built player. */
export default async function buildOnce({ provide }: TestProject): Promise<() => void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'zuvio-build-'));
  const error = await build({ localService: placeholder, outdir: folder }).then(() => '', String);
  provide('builtPlayer', { folder, placeholder, error });
  return () => rmSync(folder, { recursive: true });
}
