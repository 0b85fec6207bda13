/**
 * Reduces addresses to their origin and computes SHA-1 digests synchronously. The two parts share
 * no state, but the session's authorization uses both. A digest object collects bytes until a
 * block of 64 is full, then mixes the block into its five state words. Ending a message changes
 * that state, so call reset before the next one.
 */
const ORIGIN_SCHEMES = ['http', 'https', 'chrome-extension', 'file', 'android-app', 'chrome-search', 'app'];
const DEFAULT_PORTS: Readonly<Record<string, string>> = { http: '80', https: '443' };

/** Returns scheme, host and port of an address, without a default port. */
export function normalizeOrigin(url: string): string {
  if (!url) return '';
  let address = url.split('#')[0].split('?')[0].toLowerCase();
  if (address.startsWith('//')) address = location.protocol + address;
  // A relative address, such as "/path", belongs to the page and gets its origin.
  if (!/^[\w-]+:\/\//.test(address)) address = location.href;
  const [scheme, rest] = address.split('://');
  if (!ORIGIN_SCHEMES.includes(scheme)) throw new Error(`Invalid URI scheme in origin: ${scheme}`);
  const [host, port] = rest.split('/')[0].split(':');
  return `${scheme}://${host}${port && port !== DEFAULT_PORTS[scheme] ? `:${port}` : ''}`;
}

const INITIAL_STATE = [0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0];
const BLOCK_SIZE = 64;

/**
 * The shift to the right fills with zeros, so a negative word doesn't bring in copies of its sign
 * bit.
 */
const rotateLeft = (value: number, count: number) => (value << count) | (value >>> (32 - count));

/** Replaces the browser's own SHA-1 function, which is asynchronous, and missing on pages without https. */
class Sha1 {
  private state: number[] = [];
  /**
   * Holds the bytes that don't fill a block yet, at most 63 between calls.
   */
  private block: number[] = [];
  private byteCount = 0;

  constructor() {
    this.reset();
  }

  reset(): void {
    this.state = INITIAL_STATE.slice();
    this.block = [];
    this.byteCount = 0;
  }

  /** Adds bytes to the message, or the UTF-8 bytes of a text. */
  update(data: string | ArrayLike<number>, length?: number): void {
    const bytes = typeof data === 'string' ? new TextEncoder().encode(data) : data;
    const count = length ?? bytes.length;
    for (let i = 0; i < count; i++) this.addByte(bytes[i]);
    // Counts only the message. Padding goes directly to addByte and must not change the length.
    this.byteCount += count;
  }

  private addByte(byte: number): void {
    this.block.push(byte);
    if (this.block.length === BLOCK_SIZE) {
      this.addBlock(this.block);
      this.block = [];
    }
  }

  private addBlock(block: readonly number[]): void {
    const words: number[] = [];
    for (let i = 0; i < 16; i++) {
      const [b0, b1, b2, b3] = block.slice(4 * i, 4 * i + 4);
      words.push((b0 << 24) | (b1 << 16) | (b2 << 8) | b3);
    }
    for (let i = 16; i < 80; i++) {
      words.push(rotateLeft(words[i - 3] ^ words[i - 8] ^ words[i - 14] ^ words[i - 16], 1));
    }
    let [a, b, c, d, e] = this.state;
    words.forEach((word, i) => {
      // Cuts the sum to 32 bits. Without this, the words would grow beyond what the algorithm
      // allows.
      const next = (rotateLeft(a, 5) + mixRound(i, b, c, d) + e + word) | 0;
      [a, b, c, d, e] = [next, a, rotateLeft(b, 30), c, d];
    });
    this.state = [a, b, c, d, e].map((value, i) => (this.state[i] + value) | 0);
  }

  /** Ends the message and returns its digest of 20 bytes. */
  digest(): number[] {
    const bitCount = this.byteCount * 8;
    // Padding leaves exactly 8 bytes for the length. For "abc", 3 bytes, this one and 52 zeros
    // make 56. If 56 or more bytes are waiting, the zeros fill this block and continue into
    // another.
    this.addByte(0x80);
    while (this.block.length !== BLOCK_SIZE - 8) this.addByte(0);
    // The length takes 64 bits, high word first. The shifts in toBytes use only the lower 32 bits
    // of the second number.
    for (const word of [Math.floor(bitCount / 2 ** 32), bitCount]) this.addWord(word);
    const digest: number[] = [];
    for (const word of this.state) digest.push(...toBytes(word));
    return digest;
  }

  private addWord(word: number): void {
    for (const byte of toBytes(word)) this.addByte(byte);
  }

  hexDigest(): string {
    // Adding 0x100 keeps the leading zero: 10 becomes "10a", then "0A".
    return this.digest()
      .map((byte) => (byte + 0x100).toString(16).slice(1).toUpperCase())
      .join('');
  }
}

function mixRound(round: number, b: number, c: number, d: number): number {
  if (round < 20) return ((b & c) | (~b & d)) + 0x5a827999;
  if (round < 40) return (b ^ c ^ d) + 0x6ed9eba1;
  if (round < 60) return ((b & c) | (b & d) | (c & d)) + 0x8f1bbcdc;
  return (b ^ c ^ d) + 0xca62c1d6;
}

function toBytes(word: number): number[] {
  return [24, 16, 8, 0].map((shift) => (word >>> shift) & 0xff);
}

export function createSha1(): Sha1 {
  return new Sha1();
}
