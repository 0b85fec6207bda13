export type ResponseFormat = 'JSON' | 'XML' | 'RAW';

/** HTML that the service has sanitized, so that it can be inserted as it is. */
export class TrustedMarkup {
  constructor(readonly html: string) {}
}

/** Parses an answer's body. Returns undefined for the format "RAW", or if the body doesn't have the expected format. */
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

/** Returns the text of each element below "root", by its tag name. */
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

/** Changes the fields "html_content" and "..._html" of all objects inside `value` into `TrustedMarkup`. */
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
