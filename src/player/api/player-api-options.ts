import type { ModuleOptions, ModuleSlots } from '../modules/module-types';

type OptionReader = Pick<ModuleOptions, 'applyOption'>;

interface OptionModule {
  find(slots: Readonly<ModuleSlots>): Partial<OptionReader> | null;
  /**
   * Returns the names of the module's options. This method is missing if the module has options but doesn't list them.
   */
  list?(slots: Readonly<ModuleSlots>): readonly string[] | undefined;
}

const remoteOptions = ['casting', 'receivers', 'currentReceiver', 'quickCast'];

const liveTvOptions = [
  'settingsMenuShown',
  'hideSettingsMenu',
  'setSettingsMenuParentNode',
  'showSettingsMenu',
  'getStoryboardFrameData',
  'getStoryboardFrameIndex',
  'getStoryboardFrameIntervalSeconds',
  'getStoryboardMaxFrameIndex',
];

/** Modules whose options only trusted pages and the player itself may use. */
const optionModules: ReadonlyMap<string, OptionModule> = new Map<string, OptionModule>([
  [
    'ad',
    {
      find: ({ ad }) => ad && { applyOption: (name, value) => ad.handleOption(name, value) },
      list: ({ ad }) => ad?.getOptionNames(),
    },
  ],
  ['remote', { find: ({ remote }) => remote, list: ({ remote }) => (remote ? remoteOptions : undefined) }],
  [
    'annotations_module',
    {
      find: ({ annotations_module }) => annotations_module,
      list: ({ annotations_module }) => annotations_module?.getOptionNames(),
    },
  ],
  [
    'creatorendscreen',
    {
      find: ({ creatorendscreen }) => creatorendscreen,
      list: ({ creatorendscreen }) => creatorendscreen?.getOptionNames(),
    },
  ],
  ['nubrel', { find: ({ nubrel }) => nubrel, list: ({ nubrel }) => (nubrel ? liveTvOptions : undefined) }],
  // `applyOption` doesn't get a value here, so this module's options can only be read.
  ['zenicast', { find: ({ zenicast }) => zenicast && { applyOption: (name) => zenicast.applyOption?.(name) } }],
]);

export function findOptionModule(slots: Readonly<ModuleSlots>, name: string): OptionReader | null {
  const module = optionModules.get(name)?.find(slots);
  return module?.applyOption ? (module as OptionReader) : null;
}

export function listModuleOptions(slots: Readonly<ModuleSlots>, name: string): string[] | null {
  return optionModules.get(name)?.list?.(slots)?.slice() ?? null;
}

/** Returns the names of the modules that exist at the moment and list their options. */
export function listOptionModules(slots: Readonly<ModuleSlots>): string[] {
  const names: string[] = [];
  optionModules.forEach(({ find, list }, name) => {
    if (list && find(slots)) names.push(name);
  });
  return names;
}
