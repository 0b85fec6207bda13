export type QualityName =
  | 'auto'
  | 'tiny'
  | 'light'
  | 'small'
  | 'medium'
  | 'large'
  | 'hd720'
  | 'hd1080'
  | 'hd1440'
  | 'hd2160'
  | 'hd2880'
  | 'highres';

/** The picture height that each name stands for. 0 means that the player chooses. */
export const qualityHeights: Readonly<Record<QualityName, number>> = {
  auto: 0,
  tiny: 144,
  light: 144,
  small: 240,
  medium: 360,
  large: 480,
  hd720: 720,
  hd1080: 1080,
  hd1440: 1440,
  hd2160: 2160,
  hd2880: 2880,
  highres: 4320,
};

/**
 * The names from the highest to the lowest. "auto" and "light" are missing, because they never follow from a picture's
 * size.
 */
export const qualityOrder: readonly QualityName[] = [
  'highres',
  'hd2880',
  'hd2160',
  'hd1440',
  'hd1080',
  'hd720',
  'large',
  'medium',
  'small',
  'tiny',
];

export function isQualityName(name: unknown): name is QualityName {
  return typeof name === 'string' && typeof qualityHeights[name as QualityName] === 'number';
}

/**
 * Returns the quality's name for a picture's size. As soon as one side is 1.3 times that of a quality, the picture
 * counts as the next higher one.
 */
export function qualityFromSize(width: number, height: number): QualityName {
  const long = Math.max(width, height);
  const short = Math.min(width, height);
  let higher: QualityName = 'highres';
  for (const name of qualityOrder) {
    const nominal = qualityHeights[name];
    if (long >= 1.3 * Math.floor((16 * nominal) / 9) || short >= 1.3 * nominal) return higher;
    higher = name;
  }
  return 'tiny';
}
