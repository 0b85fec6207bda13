import { Disposable } from '../../base/events/disposable';
import { logError } from '../../base/logging/error-log';
import { resolveUrl } from '../../base/net/safe-urls';
import { setGuardedTimeout } from '../../base/timing/timers';
import type { ModuleKey } from './module-types';
import { forgetModule, getModuleClass } from './player-module';

/** Fetches the scripts of the optional modules. The players of one page share their SCRIPT elements. */
export class ModuleScriptLoader extends Disposable {
  /** Those that this player has brought into the page. */
  private readonly scripts = new Map<HTMLScriptElement, ModuleKey>();

  /** Without a base address no script can be fetched. */
  constructor(
    private readonly baseUrl: string,
    private readonly nonce: string,
  ) {
    super();
  }

  /** `onSettled` runs soon after the script has ended, and learns whether it brought the module's class. */
  loadModuleScript(key: ModuleKey, onSettled: (isRegistered: boolean) => void): void {
    const name = getScriptName(key);
    const fileName = `${name}.js`;
    const settle = (script?: HTMLScriptElement) => {
      const isRegistered = getModuleClass(key) !== undefined;
      if (!isRegistered) {
        logError(new Error(`Unable to load player module ${fileName}.`));
        // No further event would come from it; the next video tries again.
        script?.remove();
        if (script) this.scripts.delete(script);
      }
      setGuardedTimeout(() => {
        if (!this.isDisposed()) onSettled(isRegistered);
      }, 0);
    };
    if (!this.baseUrl) {
      settle();
      return;
    }
    const url = resolveUrl(this.baseUrl + fileName);
    const script = findScript(url) ?? this.insertScript(url, name);
    script.addEventListener('load', () => settle(script));
    script.addEventListener('error', () => settle(script));
  }

  private insertScript(url: string, name: ModuleKey): HTMLScriptElement {
    const script = document.createElement('script');
    if (this.nonce) script.setAttribute('nonce', this.nonce);
    script.src = url;
    const parent = document.head || document.body;
    parent.insertBefore(script, parent.firstChild);
    this.scripts.set(script, name);
    return script;
  }

  protected override releaseResources(): void {
    for (const [script, name] of this.scripts) removeScript(script, name);
    super.releaseResources();
  }
}

/** One script holds everything that the creator of a video puts over it. */
function getScriptName(key: ModuleKey): ModuleKey {
  return key === 'creatorendscreen' ? 'annotations_module' : key;
}

function findScript(url: string): HTMLScriptElement | undefined {
  return Array.from(document.scripts)
    .reverse()
    .find((script) => script.src === url);
}

/** The classes go with their script, so that the next player fetches it again. */
function removeScript(script: HTMLScriptElement, name: ModuleKey): void {
  script.remove();
  forgetModule(name);
  if (name === 'annotations_module') forgetModule('creatorendscreen');
}
