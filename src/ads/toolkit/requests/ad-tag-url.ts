import { flatMap } from '../../../base/values/flat-map';

/** The address of an ad tag whose parameters stand in its path: "//host/ad/site;sz=300x250;ord=42". */
export class AdTagUrl {
  private readonly address: string;
  /** As they stand in the address. */
  private readonly pathParams = new Map<string, readonly string[]>();

  /** What follows the path is left out. */
  constructor(url: string) {
    const [address, ...params] = url.replace(/[?#][\s\S]*$/, '').split(';');
    this.address = address;
    for (const param of params) this.readParam(param);
  }

  /** Texts without a name or a value are dropped, as are values that came before. */
  private readParam(text: string): void {
    const mark = text.indexOf('=');
    if (mark < 1) return;
    const [name, value] = [decodeText(text.slice(0, mark)), text.slice(mark + 1)];
    const known = this.pathParams.get(name) ?? [];
    if (!known.includes(value)) this.pathParams.set(name, [...known, value]);
  }

  getPathParam(name: string): string[] | undefined {
    return this.pathParams.get(name)?.map(decodeText);
  }

  setPathParam(name: string, ...values: readonly unknown[]): void {
    if (name.trim()) this.pathParams.set(name, values.map(encodeValue));
  }

  /** "ord", by which servers tell one request from the next, stands at the end and stays the same. */
  toString(): string {
    const ord = this.pathParams.get('ord') ?? [String(Date.now())];
    this.pathParams.delete('ord');
    const params = flatMap([...this.pathParams], ([name, values]) =>
      values.map((value) => `${encodeValue(name)}=${value}`),
    );
    this.pathParams.set('ord', ord);
    return [this.address, ...params, `ord=${ord[0]}`].join(';');
  }
}

const encodeValue = (value: unknown) => encodeURIComponent(String(value));

function decodeText(text: string): string {
  try {
    return decodeURIComponent(text.replace(/\+/g, ' '));
  } catch {
    return text;
  }
}
