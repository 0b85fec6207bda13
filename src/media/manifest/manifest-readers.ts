import { insertScriptElement } from '../../base/net/page-files';
import { SMALL_FILE_PATIENCE, startPatience } from '../../base/net/patience';
import type { readMpd, readPeriod } from './mpd-parser';

/** Most videos list their streams themselves. What reads the manifests of others comes for them, in a script of its own. */
export interface ManifestReaders {
  readMpd: typeof readMpd;
  readPeriod: typeof readPeriod;
}

/** Milliseconds. A manifest that is never answered takes about as long to fail. */
const TIME_LIMIT = 40_000;

/** Of the script that runs now. That of the readers lies beside it, and may run where this one may. */
const { src = '', nonce = '' } = (document.currentScript ?? {}) as HTMLScriptElement;

let readers: ManifestReaders | undefined;
/** All players of the page share it, and it stays when they go. */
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

/** For those that are on their way. If they take too long it rejects, and they serve the next try. */
export function waitForManifestReaders(): Promise<void> {
  return new Promise((resolve, reject) => {
    const endPatience = startPatience(() => reject(new Error('Nothing reads the manifest')), TIME_LIMIT);
    script!.addEventListener('load', () => {
      endPatience();
      resolve();
    });
  });
}
