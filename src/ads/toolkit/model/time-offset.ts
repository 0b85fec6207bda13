/** A point of an ad: seconds, or a percentage of its duration. */
export interface TimeOffset {
  readonly value: number;
  readonly isPercent: boolean;
}

export function getOffsetSeconds({ value, isPercent }: TimeOffset, duration: number): number {
  return isPercent ? (value * duration) / 100 : value;
}
