/** A time in an ad, in seconds or in percent of its duration. */
export interface TimeOffset {
  readonly value: number;
  readonly isPercent: boolean;
}

export function getOffsetSeconds({ value, isPercent }: TimeOffset, duration: number): number {
  return isPercent ? (value * duration) / 100 : value;
}
