import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto';

export interface Certificate {
  /** The private key in PEM form. */
  key: string;
  cert: string;
  /** Hash of the public key. A browser that is started with it trusts the certificate. */
  fingerprint: string;
}

const DAY = 86_400_000;

/** Makes a new key, and a certificate signed with it. Neither is ever stored. */
export function makeCertificate(name = 'Local service'): Certificate {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const keyInfo = publicKey.export({ type: 'spki', format: 'der' });
  const algorithm = encode(0x30, Buffer.from('06082a8648ce3d040302', 'hex')); // ECDSA with SHA-256
  const commonName = encode(0x30, Buffer.from('0603550403', 'hex'), encode(0x0c, Buffer.from(name)));
  const who = encode(0x30, encode(0x31, commonName));
  const validity = encode(0x30, encodeTime(Date.now() - DAY), encodeTime(Date.now() + 30 * DAY));
  const serial = encode(0x02, Buffer.from([1]), randomBytes(8));
  const content = encode(0x30, serial, algorithm, who, validity, who, keyInfo);
  const signature = encode(0x03, Buffer.from([0]), sign('sha256', content, privateKey));
  const certificate = encode(0x30, content, algorithm, signature).toString('base64');
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${certificate.replace(/.{64}/g, '$&\n').trim()}\n-----END CERTIFICATE-----\n`,
    fingerprint: createHash('sha256').update(keyInfo).digest('base64'),
  };
}

/** Encodes a value with its type and length, as certificates need it (DER). */
function encode(type: number, ...parts: Buffer[]): Buffer {
  const value = Buffer.concat(parts);
  const { length } = value;
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.from([type, ...size]), value]);
}

/** Encodes a time as "yymmddhhmmssZ". */
const encodeTime = (ms: number) =>
  encode(0x17, Buffer.from(`${new Date(ms).toISOString().slice(2, 19).replace(/\D/g, '')}Z`));
