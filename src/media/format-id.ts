/** Returns a format's id: the itag, followed by extra tags if several files have the same itag. */
export function getFormatId({ itag = '', xtags }: { itag?: string | number; xtags?: string }): string {
  return itag + (xtags ? `;${xtags}` : '');
}
