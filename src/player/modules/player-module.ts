import { EventPublisher } from '../../base/events/event-publisher';
import type { AnyTopics, TopicMap } from '../../base/events/pub-sub';
import { adoptPageGlobal } from '../../base/page/page-globals';
import type { PlayerModuleApi } from '../api/module-api';
import type { ApplicationContext } from '../app/application-context';
import { buildName } from './built-scripts';
import type { AdModule, LoadableModule, ModuleKey, ModuleSlots } from './module-types';

/** Base class of the player's optional modules. */
export class PlayerModule<Topics extends TopicMap = AnyTopics>
  extends EventPublisher<Topics>
  implements LoadableModule
{
  loaded = false;

  constructor(readonly api: PlayerModuleApi) {
    super();
  }

  /** Marks the module as loaded. Subclasses call this method at the start of their own `load`. */
  load(): void {
    this.loaded = true;
  }

  /** Marks the module as unloaded. Subclasses override this method to undo their `load`, and call it. */
  unload(): void {
    this.loaded = false;
  }

  /**
   * Whether the module is disposed when the player gets another video. False in modules that are kept for the next one.
   */
  shouldUnloadOnVideoChange(): boolean {
    return true;
  }

  protected override releaseResources(): void {
    if (this.loaded) this.unload();
    super.releaseResources();
  }

  getDebugInfo(): Record<string, unknown> {
    return {};
  }
}

/** The class of the ad module. Its API object always stands for the main player, whichever player is shown. */
type AdModuleClass = new (application: ApplicationContext, mainApi: PlayerModuleApi) => AdModule;

export type ModuleClasses = {
  [K in Exclude<ModuleKey, 'ad'>]: new (
    api: PlayerModuleApi,
  ) => NonNullable<ModuleSlots[K]>;
} & { ad: AdModuleClass };

/**
 * Returns the modules' classes by name. All players of the same build share them, because a module's script runs only
 * once in the page.
 */
const getModuleClasses = () => adoptPageGlobal<Partial<ModuleClasses>>(`zv.player.modules_.${buildName}`, () => ({}));

/** Registers a module's class. Module scripts call this when they run. */
export function registerModule<K extends ModuleKey>(key: K, moduleClass: ModuleClasses[K]): void {
  getModuleClasses()[key] = moduleClass;
}

export function getModuleClass<K extends ModuleKey>(key: K): ModuleClasses[K] | undefined {
  return getModuleClasses()[key];
}

export function forgetModule(key: ModuleKey): void {
  delete getModuleClasses()[key];
}
