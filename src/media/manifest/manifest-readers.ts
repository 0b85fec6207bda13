import { insertScriptElement } from '../../base/net/page-files';
import { SMALL_FILE_PATIENCE, startPatience } from '../../base/net/patience';
import type { readMpd, readPeriod } from './mpd-parser';

/**
 * The functions that read a manifest file (an MPD). They are in a script of their own, which is only loaded when
 * needed: most videos list their streams without such a file.
 */
export interface ManifestReaders {
  readMpd: typeof readMpd;
  readPeriod: typeof readPeriod;
}

/** Milliseconds to wait for the readers' script. A manifest request without an answer takes about as long to fail. */
const TIME_LIMIT = 40_000;

/** Address and nonce of the running script. The readers' script is in the same folder, and needs the same nonce. */
const { src = '', nonce = '' } = (document.currentScript ?? {}) as HTMLScriptElement;

let readers: ManifestReaders | undefined;
/**
 * The element that loads the readers' script. All players of the page share it, so it stays when a player is removed.
 */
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
