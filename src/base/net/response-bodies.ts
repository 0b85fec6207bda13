export type ResponseFormat = 'JSON' | 'XML' | 'RAW';

/** Markup that the service has escaped and sanitized itself. */
export class TrustedMarkup {
  constructor(readonly html: string) {}
}

/** The body as the format reads it; undefined for a raw one and for a body that doesn't fit. */
export function parseResponseBody(format: ResponseFormat, request: XMLHttpRequest, sanitizeHtml = false): unknown {
  const body = readBody(format, request);
  return sanitizeHtml ? markHtmlFieldsTrusted(body) : body;
}

function readBody(format: ResponseFormat, request: XMLHttpRequest): unknown {
  if (format === 'XML') return parseXmlRecord(request.responseXML);
  const isJson = format === 'JSON' && request.getResponseHeader('Content-Type')?.includes('json');
  return isJson && request.responseText ? parseJson(request.responseText) : undefined;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Maps the tag name of every element below "root" to its own text. */
function parseXmlRecord(document: Document | null): Record<string, string> | undefined {
  const root = document?.getElementsByTagName('root')[0];
  if (!root) return undefined;
  const record: Record<string, string> = {};
  for (const element of Array.from(root.getElementsByTagName('*'))) {
    record[element.tagName] = Array.from(element.childNodes)
      .filter(({ nodeType }) => nodeType === Node.TEXT_NODE || nodeType === Node.CDATA_SECTION_NODE)
      .map((node) => node.nodeValue)
      .join('');
  }
  return record;
}

/** Turns the markup fields ("html_content", "..._html") of all records inside `value` into trusted markup, in place. */
export function markHtmlFieldsTrusted(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  const record = value as Record<string, unknown>;
  for (const key of Object.keys(record)) {
    const field = record[key];
    const isMarkup = key === 'html_content' || key.endsWith('_html');
    if (isMarkup) record[key] = new TrustedMarkup(String(field));
    else markHtmlFieldsTrusted(field);
  }
  return value;
}
