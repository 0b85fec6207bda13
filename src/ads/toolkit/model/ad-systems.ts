/** Who served an ad, as far as it changes how the ad is treated or told of. */
export const adSystemGroups = {
  contextual: ['ADLUME', 'ADLUME/ADQUIX'],
  legacyAdServer: ['BRENTA', 'BRENTA_OVLIN', 'BRENTA_ULMAR'],
  publisherAdServer: ['TRESK'],
  rondel: ['RONDEL', 'ZV:RONDEL'],
  shopping: ['SHOPPING', 'ZV:SHOPPING'],
  survey: ['402'],
  viral: ['VIRAL', 'ADLUME-VIRAL'],
  viralReserve: ['VIRAL-RESERVE'],
  /** Wrappers that the service itself puts around a partner's ad. */
  serviceWrapper: ['ZV:ADLUME', 'ZV:TAPWELL'],
} as const satisfies Record<string, readonly string[]>;

export type AdSystemGroup = keyof typeof adSystemGroups;

const knownSystems: readonly string[] = Object.values(adSystemGroups).flat();

export const UNKNOWN_AD_SYSTEM = 'UNKNOWN';

export function normalizeAdSystem(adSystem: string): string {
  const name = adSystem.toUpperCase();
  return knownSystems.includes(name) ? name : UNKNOWN_AD_SYSTEM;
}

export function isAdSystemIn(normalizedName: string, ...groups: AdSystemGroup[]): boolean {
  return groups.some((group) => (adSystemGroups[group] as readonly string[]).includes(normalizedName));
}
