/** The parts of the player core, lowest first: browsers compile them side by side. `tools/build.mjs` makes them. */
export const coreScripts = ['core-media', 'core-streaming', 'core-player'];
