import { readFileSync } from 'node:fs';
import path from 'node:path';
import { type Answer, notFound } from './answers';

const types: Record<string, string> = {
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.map': 'application/json',
};

/**
 * Returns a file of the build. The player's files are in their `player-…` folder, all others directly in `buildDir`.
 * Other folders in the address are ignored.
 */
export function answerBuiltFile(buildDir: string, address: string): Answer {
  const match = /(player-[\w.-]+\/)?(?:[\w-]+\/)?([\w-]+(?:\.[\w-]+)+)$/.exec(address);
  const type = match && types[path.extname(match[0])];
  if (!type) return notFound;
  try {
    return { status: 200, type, body: readFileSync(path.join(buildDir, match[1] ?? '', match[2] ?? '')) };
  } catch {
    return notFound;
  }
}
