/** The layers between `core-media.ts` and the player. Nothing of them runs by itself: the build adds all there is, as there. */
export {};
