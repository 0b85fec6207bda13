/*
 * Fills a list with one tick element per whole minute in sight, reusing the elements of the
 * previous drawing and removing the surplus.
 */
import type { ProgressBarGeometry } from './progress-bar-geometry';

/**
 * Ordered from the longest step down, since the first that divides the minute wins: 90 gets the
 * 30-minute class, 45 the 15-minute one. The step of 1 guarantees a match.
 */
const CLASSES: readonly [minutes: number, name: string][] = [
  [60, 'zvp-60m-progress'],
  [30, 'zvp-30m-progress'],
  [15, 'zvp-15m-progress'],
  [1, 'zvp-1m-progress'],
];

/** Draws a line for each minute in the visible part of the zoomed bar. */
export function drawMinuteTicks(list: HTMLElement, geometry: ProgressBarGeometry): void {
  const minutes = geometry.range.getLength() / 60;
  const end = minutes * geometry.getFractionAt(geometry.visibleWidth);
  let count = 0;
  for (let minute = Math.ceil(minutes * geometry.getFractionAt(0)); minute < end; minute++) {
    const tick = (list.children[count++] ?? list.appendChild(document.createElement('div'))) as HTMLElement;
    tick.className = CLASSES.find(([step]) => minute % step === 0)![1];
    tick.style.transform = `translateX(${geometry.getPosition(minute / minutes)}px)`;
  }
  removeTicks(list, count);
}

export function removeTicks(list: HTMLElement, firstIndex = 0): void {
  while (list.children.length > firstIndex) list.removeChild(list.lastChild!);
}
