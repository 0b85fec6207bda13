/*
 * Turns a list of recorded requests into one plain-text page, with a block for each request: local
 * time, path, query parameters and body.
 */
import type { Answer } from './answers';
import type { ReceivedRequest } from './received-request';

/** Lists the reports that playbacks have sent to the statistics, newest first. */
export function answerReports(reports: readonly ReceivedRequest[]): Answer {
  // An empty list joins to an empty string, which is falsy, so the hint appears.
  const body =
    reports.map(describeReport).reverse().join('\n') || 'Nothing yet. Play a video, and load this page again.';
  return { status: 200, type: 'text/plain; charset=utf-8', body };
}

function describeReport({ body, receivedAt, url }: ReceivedRequest): string {
  const values = [...url.searchParams].map(([name, value]) => `  ${name}: ${value}\n`);
  const time = new Date(receivedAt).toTimeString().slice(0, 8);
  return `${time} ${url.pathname}\n${values.join('')}${body && `  ${body}\n`}`;
}
