import { Disposable } from '../../base/events/disposable';
import { logError } from '../../base/logging/error-log';
import { getLargeFilePatience, insertScriptElement } from '../../base/net/page-files';
import { resolveUrl } from '../../base/net/safe-urls';
import { loadStylesheetOnce } from '../../base/net/stylesheet-loader';
import { isFirefox } from '../../base/page/user-agent';
import { isScriptBuilt } from './built-scripts';
import type { ModuleKey } from './module-types';
import { forgetModule, getModuleClass } from './player-module';

/** Fetches the scripts of the optional modules. The players of one page share their SCRIPT elements. */
export class ModuleScriptLoader extends Disposable {
  /** By module: whether its script is on its way. Once lost it is still asked for, but nobody should count on it. */
  private readonly awaited = new Map<ModuleKey, boolean>();
  /** What this player has brought into the page. */
  private readonly inserted = new Set<ModuleKey>();

  /**
   * Without a base address no script can be fetched. `onSettled` learns whether the module's class is there; after a
   * loss it may still hear of its arrival.
   */
  constructor(
    private readonly baseUrl: string,
    private readonly nonce: string,
    private readonly onSettled: (key: ModuleKey, isRegistered: boolean) => void,
  ) {
    super();
    // Here pass the events of each try, whichever player has inserted the script.
    for (const type of ['load', 'error']) {
      document.addEventListener(type, this.onFileEvent, true);
      this.addDisposeCallback(() => document.removeEventListener(type, this.onFileEvent, true));
    }
  }

  loadModuleScript(key: ModuleKey): void {
    if (!isScriptBuilt(getScriptName(key))) {
      this.onSettled(key, false);
      return;
    }
    if (!this.awaited.has(key)) this.awaited.set(key, true);
    if (!this.baseUrl) {
      this.settle(key);
    } else if (!this.findScript(key)) {
      // One sheet has the looks of all modules. It stays for later players.
      loadStylesheetOnce(`${this.baseUrl}ux.css`);
      this.inserted.add(getScriptName(key));
      const prepare = (script: HTMLScriptElement) => {
        if (this.nonce) script.setAttribute('nonce', this.nonce);
      };
      insertScriptElement(this.getUrl(key), prepare, getLargeFilePatience(), () => getModuleClass(key) !== undefined);
    }
  }

  /** The browser fetches the script when it has nothing better to do, and runs it only when it is loaded. */
  prefetchModuleScript(key: ModuleKey): void {
    // Firefox takes it for no script: a content policy that lists only those would report each player.
    if (isFirefox() || !this.baseUrl || this.findScript(key) || getModuleClass(key)) return;
    const link = document.createElement('link');
    link.rel = 'prefetch';
    link.href = this.getUrl(key);
    document.head.appendChild(link);
  }

  isOnItsWay(key: ModuleKey): boolean {
    return this.awaited.get(key) === true;
  }

  private getUrl(key: ModuleKey): string {
    return resolveUrl(`${this.baseUrl}${getScriptName(key)}.js`);
  }

  private findScript(key: ModuleKey): HTMLScriptElement | undefined {
    const url = this.getUrl(key);
    return Array.from(document.scripts).find(({ src }) => src === url);
  }

  private readonly onFileEvent = ({ target }: Event): void => {
    for (const key of [...this.awaited.keys()]) {
      if ((target as HTMLScriptElement).src === this.getUrl(key)) this.settle(key);
    }
  };

  /** Its script has come, or got lost for now. */
  private settle(key: ModuleKey): void {
    const isRegistered = getModuleClass(key) !== undefined;
    const isKnownAsLost = !this.isOnItsWay(key);
    this.awaited.set(key, false);
    // Without an address nothing more will come, unless the next video asks for it.
    if (isRegistered || !this.baseUrl) this.awaited.delete(key);
    if (!isRegistered) {
      if (isKnownAsLost) return;
      logError(new Error(`Unable to load player module ${getScriptName(key)}.js.`));
    }
    this.onSettled(key, isRegistered);
  }

  protected override releaseResources(): void {
    for (const name of this.inserted) {
      this.findScript(name)?.remove();
      // The classes go with their script, so that the next player fetches it again.
      forgetModule(name);
      if (name === 'annotations_module') forgetModule('creatorendscreen');
    }
    super.releaseResources();
  }
}

/** One script holds everything that the creator of a video puts over it. */
function getScriptName(key: ModuleKey): ModuleKey {
  return key === 'creatorendscreen' ? 'annotations_module' : key;
}
