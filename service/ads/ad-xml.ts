/** An address that is the whole text of an element, with or without a CDATA section around it. */
const addresses = /(>|\[CDATA\[)\s*(https?:\S+?)\s*(?=\]\]>|<)/g;

/** Writes XML as many ad servers do: after a blank line, and with white space around all addresses. */
export function writeAdXml(xml: string): string {
  return `\n<?xml version="1.0" encoding="UTF-8"?>\n${xml.replace(addresses, '$1\n        $2\n      ')}\n`;
}
