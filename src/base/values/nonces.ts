const NONCE_ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_';
const HEX_DIGITS = '0123456789abcdef';

/** `makeFallbackBytes` mixes this time into its bytes, so that pages loaded at different times get different bytes. */
const loadTime = /* @__PURE__ */ Date.now();

export function getRandomBytes16(): ArrayLike<number> {
  try {
    return crypto.getRandomValues(new Uint8Array(16));
  } catch {
    return makeFallbackBytes();
  }
}

/** Returns random bytes in browsers without `crypto.getRandomValues`. */
function makeFallbackBytes(): number[] {
  const bytes: number[] = [];
  for (let i = 0; i < 16; i++) {
    for (let draws = Date.now() % 23; draws > 0; draws--) Math.random();
    bytes.push(Math.floor(256 * Math.random()));
  }
  const seedText = String(loadTime);
  for (let i = 0; i < seedText.length; i++) {
    const position = (i + 1) % 16;
    bytes[position] ^= (bytes[i % 16] >> 2) ^ seedText.charCodeAt(i);
  }
  return bytes;
}

/** Returns an id for a playback, a document or a report: 16 characters out of letters, digits, "-" and "_". */
export function makeClientNonce(): string {
  return spellBytes(NONCE_ALPHABET);
}

export function makeHexNonce(): string {
  return spellBytes(HEX_DIGITS);
}

/** Returns 16 random characters. The alphabet's length must be a power of two, so that all are equally likely. */
function spellBytes(alphabet: string): string {
  return Array.from(getRandomBytes16(), (byte) => alphabet[byte % alphabet.length]).join('');
}
