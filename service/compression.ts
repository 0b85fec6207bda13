import { createHash } from 'node:crypto';
import { gzipSync } from 'node:zlib';
import type { ReceivedRequest } from './received-request';

const texts = /^(text\/|application\/([\w.-]+\+)?(json|xml|javascript|x-www-form-urlencoded)\b|image\/svg)/;
/** Smaller texts aren't compressed: they fit into one packet anyway. */
const minBytes = 1000;
/** From this size on, compressed texts are cached: compressing a script takes longer than sending it. */
const keptFromBytes = 20_000;
const kept = new Map<string, Buffer>();

export const isText = (type = '') => texts.test(type);

/** Compresses a text if the client accepts that, as real servers do. Returns undefined if it stays uncompressed. */
export function compressText(
  bytes: Buffer,
  type: string | undefined,
  { headers }: ReceivedRequest,
): Buffer | undefined {
  const isAccepted = /\bgzip\b/.test(String(headers['accept-encoding']));
  if (!isAccepted || !isText(type) || bytes.length < minBytes) return undefined;
  if (bytes.length < keptFromBytes) return gzipSync(bytes);
  const key = createHash('sha1').update(bytes).digest('base64');
  const compressed = kept.get(key) ?? gzipSync(bytes);
  kept.set(key, compressed);
  return compressed;
}
