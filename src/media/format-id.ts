/** The same picture or sound can lie in several files, which extra tags tell apart. */
export function getFormatId({ itag = '', xtags }: { itag?: string | number; xtags?: string }): string {
  return itag + (xtags ? `;${xtags}` : '');
}
