import { insertScriptElement } from '../../base/net/page-files';
import { SMALL_FILE_PATIENCE, startPatience } from '../../base/net/patience';
import type { readMpd, readPeriod } from './mpd-parser';

/**
 * Functions that read an MPD. They are in a script of their own, loaded when needed, because most videos list their
 * streams without a manifest.
 */
export interface ManifestReaders {
  readMpd: typeof readMpd;
  readPeriod: typeof readPeriod;
}

/**
 * Milliseconds to wait for the readers' script: about as long as a manifest request takes to fail without an answer.
 */
const TIME_LIMIT = 40_000;

/** Address and nonce of the running script. The readers' script is in the same folder and needs the same nonce. */
const { src = '', nonce = '' } = (document.currentScript ?? {}) as HTMLScriptElement;

let readers: ManifestReaders | undefined;
/** The element that loads the readers' script. All players of the page share it, and it stays when they are removed. */
let script: HTMLScriptElement | undefined;

export function setManifestReaders(given: ManifestReaders): void {
  readers = given;
}

export function getManifestReaders(): ManifestReaders | undefined {
  return readers;
}

export function requestManifestReaders(): void {
  if (readers || script?.parentNode) return;
  const prepare = (element: HTMLScriptElement) => {
    element.nonce = nonce;
    script = element;
  };
  insertScriptElement(src.replace(/[^/]*$/, 'manifests.js'), prepare, SMALL_FILE_PATIENCE, () => !!readers);
}

/**
 * Resolves when the requested script has loaded. Rejects after `TIME_LIMIT`, but the script can still load for a later
 * try.
 */
export function waitForManifestReaders(): Promise<void> {
  return new Promise((resolve, reject) => {
    const endPatience = startPatience(() => reject(new Error('Nothing reads the manifest')), TIME_LIMIT);
    script!.addEventListener('load', () => {
      endPatience();
      resolve();
    });
  });
}
