/** The player core comes as these, lowest first. `tools/build.mjs` makes them. */
export const coreScripts = ['media', 'streaming', 'base'] as const;
