import { buildQueryString, type QueryValues } from '../../base/net/query-strings';

const separator = '&';

interface ErrorPingOptions {
  maximumLength?: number;
  /** Whether a parameter is shortened instead of left out if the address would get too long. */
  allowsTruncation?: boolean;
  /** Name of an extra parameter. It tells the priority of the first parameter that was too long. */
  truncationKey?: string;
}

/**
 * Builds an address of limited length. The most important parameters come first, and the others are left out if needed.
 */
export class ErrorPingUrlBuilder {
  private readonly entries = new Map<number, string[]>();

  constructor(private readonly options: ErrorPingOptions = {}) {}

  /**
   * Adds a parameter. Parameters with low `priority` numbers come first. Of several `alternatives`, the first one that
   * isn't too long is sent.
   */
  add(priority: number, ...alternatives: QueryValues[]): void {
    this.entries.set(priority, alternatives.map(buildQueryString));
  }

  /** Returns the address, or an empty text if `path` and `suffix` alone are too long. */
  buildPingUrl(scheme: string, host: string, path: string, suffix = ''): string {
    const { maximumLength = 4000, allowsTruncation, truncationKey } = this.options;
    let budget = maximumLength - path.length - suffix.length;
    if (budget < 0) return '';
    const params: string[] = [];
    let firstCut: number | undefined;
    for (const priority of [...this.entries.keys()].sort((a, b) => a - b)) {
      for (const alternative of this.entries.get(priority)!) {
        if (!alternative) continue;
        const text = params.length ? separator + alternative : alternative;
        const isFitting = text.length <= budget;
        if (!isFitting) firstCut ??= priority;
        if (!isFitting && !allowsTruncation) continue;
        const sent = isFitting ? text : cutText(text, budget);
        if (sent) params.push(sent);
        budget = isFitting ? budget - text.length : 0;
        break;
      }
    }
    if (truncationKey && firstCut !== undefined) params.push(`${separator}${truncationKey}=${firstCut}`);
    return `${scheme}//${host}${path}${params.join('')}${suffix}`;
  }
}

/**
 * Shortens the text to `length` characters. Also cuts off a separator or half an escape sequence at the end, which
 * would make the address unreadable.
 */
function cutText(text: string, length: number): string {
  return text.slice(0, length).replace(/(&|%[\dA-F]?)$/, '');
}
