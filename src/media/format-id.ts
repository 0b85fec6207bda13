/** The itag, followed by the extra tags that tell several files of the same itag apart. */
export function getFormatId({ itag = '', xtags }: { itag?: string | number; xtags?: string }): string {
  return itag + (xtags ? `;${xtags}` : '');
}
