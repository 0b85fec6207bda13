import { createHash } from 'node:crypto';
import { gzipSync } from 'node:zlib';
import type { ReceivedRequest } from './received-request';

const texts = /^(text\/|application\/([\w.-]+\+)?(json|xml|javascript|x-www-form-urlencoded)\b|image\/svg)/;
/** What fits into one packet travels no faster when it is smaller. */
const minBytes = 1000;
/** Scripts are asked for by every page, and take longer to compress than to send. */
const keptFromBytes = 20_000;
const kept = new Map<string, Buffer>();

/** As real servers do: whoever accepts it gets texts compressed. Media and pictures already are. */
export function compressText(
  bytes: Buffer,
  type: string | undefined,
  { headers }: ReceivedRequest,
): Buffer | undefined {
  const isAccepted = /\bgzip\b/.test(String(headers['accept-encoding']));
  if (!isAccepted || !type || !texts.test(type) || bytes.length < minBytes) return undefined;
  if (bytes.length < keptFromBytes) return gzipSync(bytes);
  const key = createHash('sha1').update(bytes).digest('base64');
  const compressed = kept.get(key) ?? gzipSync(bytes);
  kept.set(key, compressed);
  return compressed;
}
