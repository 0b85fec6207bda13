import { flatMap } from '../../../base/values/flat-map';

/** An ad tag with parameters in its path, such as "//host/ad/site;sz=300x250;ord=42". */
export class AdTagUrl {
  private readonly address: string;
  /** Values by parameter. They are encoded, as in the address. */
  private readonly pathParams = new Map<string, Set<string>>();

  /** Reads the path of the address. Its query and its fragment are ignored. */
  constructor(url: string) {
    const [address, ...params] = url.replace(/[?#][\s\S]*$/, '').split(';');
    this.address = address;
    for (const param of params) this.readParam(param);
  }

  /** Reads a parameter. Ignores parameters without a name or "=", and values that the parameter already has. */
  private readParam(text: string): void {
    const mark = text.indexOf('=');
    if (mark < 1) return;
    const name = decodeText(text.slice(0, mark));
    const values = this.pathParams.get(name) ?? new Set();
    this.pathParams.set(name, values.add(text.slice(mark + 1)));
  }

  getPathParam(name: string): string[] | undefined {
    const values = this.pathParams.get(name);
    return values && [...values].map(decodeText);
  }

  setPathParam(name: string, ...values: readonly unknown[]): void {
    if (name.trim()) this.pathParams.set(name, new Set(values.map(encodeValue)));
  }

  /**
   * Returns the address. The number "ord" comes last and makes the request unique. It stays the same in later calls.
   */
  toString(): string {
    const ord = this.pathParams.get('ord') ?? new Set([String(Date.now())]);
    this.pathParams.delete('ord');
    const params = flatMap([...this.pathParams], ([name, values]) =>
      [...values].map((value) => `${encodeValue(name)}=${value}`),
    );
    this.pathParams.set('ord', ord);
    return [this.address, ...params, `ord=${[...ord][0]}`].join(';');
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
