import { logWarning } from '../base/logging/error-log';

/** Runs `read`, which parses data from the network. If it throws, reports the error and returns `fallback`. */
export function readUntrusted<T>(read: () => T, fallback: T): T {
  try {
    return read();
  } catch (error) {
    logWarning(error);
    return fallback;
  }
}

/** Returns a text with one character for each byte. */
export function bytesToText(bytes: Uint8Array): string {
  let text = '';
  // Converts the bytes in blocks, because a call can have only a limited number of arguments.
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
