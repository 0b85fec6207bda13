/**
 * The scripts into which `tools/build.mjs` divides the player core, lowest layer first. Browsers compile them in
 * parallel.
 */
export const coreScripts = ['core-media', 'core-streaming', 'core-player'];
