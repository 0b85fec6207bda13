export const PLACEHOLDER_FAMILY = 'f';

/** The itags of each codec family. An itag is the service's number for a kind of file. */
const itagsByFamily: Readonly<Record<string, string>> = {
  [PLACEHOLDER_FAMILY]: '0',
  h: '133 134 135 136 137 138 160 264 266 298 299 304 305',
  H: '142 143 144 145 146 147 161 222 223 224 225 226 376 377 384 385',
  a: '140',
  ah: '141',
  sa: '327',
  m: '258',
  A: '149',
  M: '261',
  '9': '242 243 244 247 248 271 272 278 302 303 308 313 315',
  '9h': '330 331 332 333 334 335 336 337',
  '(': '273 274 275 276 277 279 280 314 317 318 357 358 359 360',
  '(h': '362 363 364 365 366 367 368',
  v: '171',
  o: '250 251',
  so: '338',
  '*': '194 195 196 197 220 221',
  V: '198',
  '1': '394 395 396 397 398 399 400 401 402',
  '3': '386',
  w: '387',
  '6': '406',
};

let codecFamilyByItag: Map<string, string> | undefined;

/** Returns the letters of the itag's codec family. Empty for an unknown itag. */
export function getCodecFamily(itag: string): string {
  if (!codecFamilyByItag) {
    codecFamilyByItag = new Map();
    for (const family of Object.keys(itagsByFamily)) {
      for (const member of itagsByFamily[family].split(' ')) codecFamilyByItag.set(member, family);
    }
  }
  return codecFamilyByItag.get(itag) ?? '';
}
