import { Disposable } from '../../base/events/disposable';
import { logError } from '../../base/logging/error-log';
import { getLargeFilePatience, insertScriptElement } from '../../base/net/page-files';
import { resolveUrl } from '../../base/net/safe-urls';
import { loadStylesheetOnce } from '../../base/net/stylesheet-loader';
import { isFirefox } from '../../base/page/user-agent';
import { isScriptBuilt } from './built-scripts';
import type { ModuleKey } from './module-types';
import { forgetModule, getModuleClass } from './player-module';

/**
 * A module's script is requested again if it takes this many times as long as the core's slowest script. On a slow
 * network, a second request would delay the first one, and the video.
 */
const CORE_TIME_RATIO = 4;

/** Loads the scripts of the optional modules. The players of one page share their `<script>` elements. */
export class ModuleScriptLoader extends Disposable {
  /**
   * The requested modules. The value is false after a failure: the script may still load later, but nothing should wait
   * for it.
   */
  private readonly awaited = new Map<ModuleKey, boolean>();
  /** The scripts that this player has inserted into the page. */
  private readonly inserted = new Set<ModuleKey>();

  /**
   * Without `baseUrl`, no script can load. `onSettled` is called when a module's script has loaded or failed, and once
   * more if it loads after a failure. `isRegistered` tells whether the module's class exists now.
   */
  constructor(
    private readonly baseUrl: string,
    private readonly nonce: string,
    private readonly onSettled: (key: ModuleKey, isRegistered: boolean) => void,
  ) {
    super();
    // Catches the events of all module scripts, even if another player has inserted them.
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
      // All modules use the same style sheet. It stays in the page for later players.
      loadStylesheetOnce(`${this.baseUrl}ux.css`);
      this.inserted.add(getScriptName(key));
      const prepare = (script: HTMLScriptElement) => {
        if (this.nonce) script.setAttribute('nonce', this.nonce);
      };
      insertScriptElement(this.getUrl(key), prepare, getModulePatience(), () => getModuleClass(key) !== undefined);
    }
  }

  /** Lets the browser fetch the script when it is idle. This doesn't run the script. */
  prefetchModuleScript(key: ModuleKey): void {
    // Does nothing in Firefox, which doesn't treat a prefetch as a script: a content security policy that allows only
    // scripts would block and report it.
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

  /** Called when the module's script has loaded or failed. */
  private settle(key: ModuleKey): void {
    const isRegistered = getModuleClass(key) !== undefined;
    const isKnownAsLost = !this.isOnItsWay(key);
    this.awaited.set(key, false);
    // Forgets the request if it is done. Without `baseUrl`, the script can't load later, but the next video may ask for
    // it again.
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
      // Removes the classes together with their script, so that the next player loads both again.
      forgetModule(name);
      if (name === 'annotations_module') forgetModule('creatorendscreen');
    }
    super.releaseResources();
  }
}

/** Returns after how many milliseconds a module's script is requested again. */
function getModulePatience(): number {
  const loads = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
  const times = loads
    .filter(({ name }) => /\/(base|core-\w+)\.js/.test(name))
    // Without the wait for the server's answer, unless the server hides that time.
    .map(({ duration, responseEnd, responseStart }) => (responseStart ? responseEnd - responseStart : duration));
  return Math.max(getLargeFilePatience(), ...times.map((time) => CORE_TIME_RATIO * time));
}

/** Returns the name of the module's script. The creator's end screen is in the same script as the annotations. */
function getScriptName(key: ModuleKey): ModuleKey {
  return key === 'creatorendscreen' ? 'annotations_module' : key;
}
