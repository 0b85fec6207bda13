import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { TestProject } from 'vitest/node';
import { build } from '../tools/build.mjs';

declare module 'vitest' {
  export interface ProvidedContext {
    /** The player as built for all test files. Instead of a service's origin it holds `placeholder`. */
    builtPlayer: { folder: string; placeholder: string; error: string };
  }
}

const placeholder = 'http://local-service.test';

/** Runs once before all whole-page tests. Unit tests needn't know what a player that can't be built lacks. */
export default async function buildOnce({ provide }: TestProject): Promise<() => void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'zuvio-build-'));
  const error = await build({ localService: placeholder, outdir: folder }).then(() => '', String);
  provide('builtPlayer', { folder, placeholder, error });
  return () => rmSync(folder, { recursive: true });
}
