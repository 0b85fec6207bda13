/*
 * Turns formatted texts into DOM nodes, or into plain strings by rendering them and reading the
 * text back. Every string goes in as a text node, so markup inside it is shown and not
 * interpreted.
 */
import { sanitizeUrl } from '../base/net/safe-urls';

export interface FormattedTextRun {
  text?: string;
  bold?: boolean;
  italics?: boolean;
  strikethrough?: boolean;
  navigationEndpoint?: { urlEndpoint?: { url?: string; target?: string } };
}

/** A text from the service: either plain, or in pieces ("runs") of one style each. */
export interface FormattedText {
  simpleText?: string;
  runs?: FormattedTextRun[];
}

/**
 * An empty simpleText counts as missing, so the runs are used. Runs without text are dropped; a
 * single one left is returned bare, and none gives an empty span.
 */
export function renderFormattedText(text: FormattedText): Node {
  if (text.simpleText) return document.createTextNode(text.simpleText);
  const nodes = (text.runs ?? []).filter((run) => run.text).map(renderFormattedTextRun);
  return nodes.length === 1 ? nodes[0] : wrap('span', ...nodes);
}

function wrap(tagName: string, ...children: Node[]): HTMLElement {
  const element = document.createElement(tagName);
  element.append(...children);
  return element;
}

/**
 * Styles nest from the inside out: bold, italics, strikethrough, then the link around them all.
 * Unstyled text gets a span, because callers are promised an element.
 */
export function renderFormattedTextRun(run: FormattedTextRun): HTMLElement {
  const text = document.createTextNode(run.text ?? '');
  let node: Text | HTMLElement = text;
  if (run.bold) node = wrap('b', node);
  if (run.italics) node = wrap('i', node);
  if (run.strikethrough) node = wrap('strike', node);
  const link = run.navigationEndpoint?.urlEndpoint;
  if (link) node = renderLink(link, node);
  return node === text ? wrap('span', text) : (node as HTMLElement);
}

function renderLink({ url, target }: { url?: string; target?: string }, content: Node): HTMLElement {
  const link = wrap('a', content) as HTMLAnchorElement;
  if (url) link.href = sanitizeUrl(url);
  if (target === 'TARGET_NEW_WINDOW') link.target = '_blank';
  return link;
}

export function formattedTextToPlainText(text: FormattedText | null | undefined): string {
  return text?.simpleText || (text && renderFormattedText(text).textContent) || '';
}

export function renderFormattedTextOrNull(text: FormattedText | null | undefined): Node | null {
  return text ? renderFormattedText(text) : null;
}
