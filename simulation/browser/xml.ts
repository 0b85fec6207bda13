/**
 * Turns a manifest's text into a small tree that offers the few DOM members its callers need. One
 * pass over the `TAG` matches drives a stack of open elements: a start tag adds a child to the
 * innermost one, an end tag closes that one, and text goes to whichever is open. An unnamed root
 * holds the top level and answers the document's searches. The tags must be properly nested,
 * because end tags are not compared with the names they close.
 */
const TAG = /<(\/?)([\w:]+)((?:\s+[\w:]+="[^"]*")*)\s*(\/?)>|([^<]+)/g;
const ATTRIBUTE = /([\w:]+)="([^"]*)"/g;

/**
 * One pass, so that nothing is decoded twice: `&amp;amp;` becomes `&amp;`. Other entities stay as
 * they are written.
 */
const decode = (text: string) => text.replace(/&amp;/g, '&');

/** An element of a manifest, with those members that the player reads. */
class XmlElement {
  readonly children: XmlElement[] = [];
  readonly attributes: { name: string; value: string }[];
  /**
   * Holds the element's own text, including white space between its tags, but not the text of its
   * descendants.
   */
  textContent = '';

  constructor(
    readonly ownerDocument: object,
    readonly parentElement: XmlElement | null,
    readonly tagName: string,
    attributes: string,
  ) {
    this.attributes = [...attributes.matchAll(ATTRIBUTE)].map(([, name, value]) => ({
      name: name!,
      value: decode(value!),
    }));
  }

  getAttribute(name: string): string | null {
    return this.attributes.find((attribute) => attribute.name === name)?.value ?? null;
  }

  hasAttribute(name: string): boolean {
    return this.getAttribute(name) !== null;
  }

  getElementsByTagName(name: string): XmlElement[] {
    // Each match comes before its own descendants, which gives document order. The element itself
    // is not in the result, so the unnamed root cannot turn up in a search.
    return this.children.flatMap((child) => [
      ...(child.tagName === name ? [child] : []),
      ...child.getElementsByTagName(name),
    ]);
  }
}

/** Reads the simulated service's manifests. */
export class SimulatedXmlParser {
  parseFromString(text: string): object {
    // The document and the root refer to each other. This works because `root` is read when a
    // search is made, and by then it has been set.
    const document = { getElementsByTagName: (name: string) => root.getElementsByTagName(name) };
    const root = new XmlElement(document, null, '', '');
    const path = [root];
    for (const [, end, name, attributes = '', isEmpty, content] of text.matchAll(TAG)) {
      const open = path[path.length - 1]!;
      if (content) open.textContent += decode(content);
      else if (end) path.pop();
      else {
        // To its children the root is no parent: a top-level element gets null, so that a walk up
        // the tree ends there.
        const element = new XmlElement(document, open === root ? null : open, name!, attributes);
        open.children.push(element);
        // An element that closes itself gets no end tag. If it were put on the path, the next end
        // tag would close it instead of its parent, and later elements would land too deep.
        if (!isEmpty) path.push(element);
      }
    }
    return document;
  }
}
