/** Reads the attributes of one element. If an attribute is missing or invalid, the fallback is returned. */
export class AttributeValues {
  /** If `element` is undefined, every attribute counts as missing. */
  constructor(private readonly element: Element | undefined) {}

  text(name: string): string {
    return this.element?.getAttribute(name) ?? '';
  }

  /** Reads the number at the start of the text: "12px" gives 12. */
  number(name: string, fallback = 0): number {
    const number = Number.parseFloat(this.text(name));
    return Number.isFinite(number) ? number : fallback;
  }

  numberBetween(name: string, min: number, max: number, fallback: number): number {
    const number = this.number(name, fallback);
    return number >= min && number <= max ? number : fallback;
  }

  clampedNumber(name: string, min: number, max: number, fallback: number): number {
    return Math.min(Math.max(this.number(name, fallback), min), max);
  }

  boolean(name: string, fallback: boolean): boolean {
    const text = this.text(name);
    return text === 'true' || (text !== 'false' && fallback);
  }

  choice(name: string, choices: readonly string[], fallback = ''): string {
    const text = this.text(name);
    return choices.includes(text) ? text : fallback;
  }

  /** Reads a colour, which is a decimal number, or a hexadecimal one after "0x". */
  color(name: string, fallback: string): string {
    const text = this.text(name);
    const number = Number.parseInt(text, /^\s*0x/i.test(text) ? 16 : 10);
    return number >= 0 && number <= 0xffffff ? `#${number.toString(16).padStart(6, '0')}` : fallback;
  }

  /** Returns the seconds of a time such as "1:02:03", "2:03" or "3". "never" gives -1. */
  time(name: string): number {
    const text = this.text(name);
    if (text === 'never') return -1;
    const parts = text.split(':').map((part) => Number.parseFloat(part) || 0);
    if (parts.length > 3) return 0;
    const isNegative = parts.filter((part) => part < 0).length % 2 > 0;
    const seconds = parts.reduce((sum, part) => sum * 60 + Math.abs(part), 0);
    return isNegative ? -seconds : seconds;
  }
}
