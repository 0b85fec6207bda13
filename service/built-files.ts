import { readFileSync } from 'node:fs';
import path from 'node:path';
import { type Answer, notFound } from './answers';

const types: Record<string, string> = {
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.map': 'application/json',
};

/** No other build has the same `player-…` folder, so browsers may keep its files for good. */
const lastingHeaders = { 'Cache-Control': 'max-age=31536000, immutable' };

/**
 * Returns a file of the build. The player's files are in their `player-…` folder, all others directly in `buildDir`.
 * Other folders in the address are ignored.
 */
export function answerBuiltFile(buildDir: string, address: string): Answer {
  const match = /(player-[\w.-]+\/)?(?:[\w-]+\/)?([\w-]+(?:\.[\w-]+)+)$/.exec(address);
  const type = match && types[path.extname(match[0])];
  if (!type) return notFound;
  const [, playerFolder, name] = match;
  try {
    const body = readFileSync(path.join(buildDir, playerFolder ?? '', name));
    return { status: 200, type, ...(playerFolder && { headers: lastingHeaders }), body };
  } catch {
    return notFound;
  }
}
