import { buildQueryString, type QueryValues } from '../../base/net/query-strings';

const separator = '&';

interface ErrorPingOptions {
  maximumLength?: number;
  /** Whether a parameter that doesn't fit is shortened instead of left out. */
  allowsTruncation?: boolean;
  /** Name of an extra parameter with the priority of the first one that didn't fit. */
  truncationKey?: string;
}

/** Builds an address of limited length. The most important parameters come first. */
export class ErrorPingUrlBuilder {
  private readonly entries = new Map<number, string[]>();

  constructor(private readonly options: ErrorPingOptions = {}) {}

  /**
   * Adds a parameter. Of several alternatives, the first one that fits is sent. The lowest priority number comes first.
   */
  add(priority: number, ...alternatives: QueryValues[]): void {
    this.entries.set(priority, alternatives.map(buildQueryString));
  }

  /** Returns an empty text if not even the fixed parts fit. */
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

/** Also cuts off half an escape sequence or a separator at the end, which would make the address unreadable. */
function cutText(text: string, length: number): string {
  return text.slice(0, length).replace(/(&|%[\dA-F]?)$/, '');
}
