/** The layers between `media.ts` and the player, filled in like that. */
export {};
