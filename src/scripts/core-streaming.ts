/**
 * The second part of the player core: the layers between `core-media.ts` and the player. This file is empty, because
 * the build adds all code from these layers that the other parts need.
 */
export {};
