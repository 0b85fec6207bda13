import { logWarning } from '../base/logging/error-log';

/** Reads data from the network. When it is damaged, the failure is reported and `fallback` is the answer. */
export function readUntrusted<T>(read: () => T, fallback: T): T {
  try {
    return read();
  } catch (error) {
    logWarning(error);
    return fallback;
  }
}

/** One character per byte. */
export function bytesToText(bytes: Uint8Array): string {
  let text = '';
  // In blocks, as the arguments of one call are limited.
  for (let start = 0; start < bytes.length; start += 8192) {
    text += String.fromCharCode(...bytes.subarray(start, start + 8192));
  }
  return text;
}

export function toDataView(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
}

export function toBytes(view: DataView): Uint8Array {
  return new Uint8Array(view.buffer, view.byteOffset, view.byteLength);
}
