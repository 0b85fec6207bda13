/** The letters' drawings. Each starts at the left end of the letter's baseline. */
const letters: Record<string, { path: string; width: number }> = {
  Z: { path: 'v-2.5l6.3-7.9h-6v-2.6h9.7v2.5l-6.3 7.9h6.4v2.6z', width: 11.8 },
  u: { path: 'v-9.6h2.5v5.2a2.1 2.1 0 0 0 4.2 0v-5.2h2.5v5.2a4.6 4.6 0 0 1-9.2 0z', width: 10.2 },
  v: { path: 'm-.2-9.6h2.7l2.2 6.4 2.2-6.4h2.7l-3.6 9.6h-2.6z', width: 10.7 },
  i: { path: 'v-9.6h2.5v9.6zm1.25-14a1.5 1.5 0 1 0 0 3 1.5 1.5 0 0 0 0-3z', width: 4.3 },
  o: { path: 'm4.9-9.8a5 5 0 1 0 0 10 5 5 0 0 0 0-10zm0 2.5a2.5 2.5 0 1 1 0 5 2.5 2.5 0 0 1 0-5z', width: 10.6 },
  ' ': { path: '', width: 4.6 },
  G: { path: 'm11.3-11.2a6.7 6.7 0 1 0 1.9 3.6h-6.4v2.4h3.6a4.1 4.1 0 1 1-.9-4.2z', width: 14.8 },
  a: {
    path: 'm7.3-9.6v.9a5 5 0 1 0 0 7.8v.9h2.4v-9.6zm-2.4 2.3a2.5 2.5 0 1 1 0 5 2.5 2.5 0 0 1 0-5z',
    width: 11.6,
  },
  m: {
    path:
      'v-5.4a3.9 3.9 0 0 1 7-2.6 3.9 3.9 0 0 1 7 2.6v5.4h-2.5v-5.2a1.6 1.6 0 0 0-3.2 0v5.2' +
      'h-2.5v-5.2a1.6 1.6 0 0 0-3.2 0v5.2z',
    width: 15.8,
  },
  n: { path: 'v-5.2a4.6 4.6 0 0 1 9.2 0v5.2h-2.5v-5.2a2.1 2.1 0 0 0-4.2 0v5.2z', width: 11 },
  g: {
    path:
      'm7.3-9.6v.9a5 5 0 1 0 0 7.8 2.4 2.4 0 0 1-4.6 1l-2.2 1.1a4.8 4.8 0 0 0 9.2-2.2v-8.6z' +
      'm-2.4 2.3a2.5 2.5 0 1 1 0 5 2.5 2.5 0 0 1 0-5z',
    width: 10.6,
  },
};

/** Returns the path of a name of the service. `x` and `y` are the left end of its baseline. Capitals are 13 high. */
export function drawWordmark(text: string, x: number, y: number): string {
  let left = x;
  let path = '';
  for (const letter of text) {
    path += `M${left.toFixed(1)} ${y}${letters[letter].path}`;
    left += letters[letter].width;
  }
  return path;
}
