/** The layers between `core-media.ts` and the player. This file is empty: the build adds the code that others need. */
export {};
