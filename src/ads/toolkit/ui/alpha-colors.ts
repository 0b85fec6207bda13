type Rgba = readonly [red: number, green: number, blue: number, alpha: number];

/** Reads a colour such as "#rrggbbaa" or "#rgba". Throws if the text is anything else. */
function parseAlphaHexColor(text: string): Rgba {
  if (!/^#(?:[\da-f]{4}){1,2}$/i.test(text)) throw new Error(`'${text}' is not a valid alpha hex color`);
  const digits = text.length === 5 ? text.replace(/[^#]/g, '$&$&') : text;
  const [red, green, blue, alpha] = [1, 3, 5, 7].map((start) => Number.parseInt(digits.slice(start, start + 2), 16));
  return [red, green, blue, alpha / 255];
}

function formatRgbaColor([red, green, blue, alpha]: Rgba): string {
  return `rgba(${[red, green, blue, Number(alpha.toFixed(3))].join()})`;
}

export const toCssColor = (text: unknown) => formatRgbaColor(parseAlphaHexColor(String(text)));
