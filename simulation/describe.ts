import type { VisitReport } from './visit';

/** A line is written at least once in so many looks. */
const LOOKS_PER_LINE = 20;

/** Describes a visit second by second: what is on the screen, what was requested, and what the page was told. */
export function describeVisit({ errors, looks, requests, told }: VisitReport): string[] {
  const lines: [time: number, text: string][] = [];
  looks.forEach((look, i) => {
    const last = looks[i - 1];
    const hasChanged = last && (last.isMoving !== look.isMoving || last.height !== look.height);
    if (i % LOOKS_PER_LINE && !hasChanged) return;
    const state = look.isMoving ? 'plays' : look.isPaused ? 'is paused' : 'waits';
    const { ahead, height, position } = look;
    lines.push([look.time, `${state} at ${position.toFixed(1)} in ${height}p, ${ahead.toFixed(1)} s are buffered`]);
  });
  for (const { bytes, endTime, isCancelled, status, time, url } of requests) {
    const { searchParams } = url;
    const part = searchParams.get('sq') ?? searchParams.get('range') ?? `headm ${searchParams.get('headm')}`;
    const what = searchParams.has('itag') ? `format ${searchParams.get('itag')}, ${part}` : 'manifest';
    const end = Number.isNaN(endTime) ? 'unanswered' : `until ${(endTime / 1000).toFixed(2)}`;
    lines.push([time / 1000, `    ${what}: ${bytes} bytes ${end}, ${isCancelled ? 'cancelled' : status}`]);
  }
  for (const { quality, time } of told) lines.push([time, `  tells ${quality}`]);
  for (const { code, time } of errors) lines.push([time, `  fails: ${code}`]);
  return lines.sort(([a], [b]) => a - b).map(([time, text]) => `${time.toFixed(2).padStart(6)} ${text}`);
}
