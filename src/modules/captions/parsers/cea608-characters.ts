/** The characters of line-21 captions, each set in the order of its codes. */

/** The first character has the code 0x20. */
const BASIC = ' !"#$%&\'()á+,-./0123456789:;<=>?@ABCDEFGHIJKLMNOPQRSTUVWXYZ[é]íóúabcdefghijklmnopqrstuvwxyzç÷Ññ■';
/** The first character has the code 0x30. */
const SPECIAL = '®°½¿™¢£♪à èâêîôû';
/** The first character has the code 0x20. One set is for Spanish and French, one for Portuguese, German and Danish. */
const EXTENDED = ["ÁÉÓÚÜü‘¡*'━©℠·“”ÀÂÇÈÊËëÎÏïÔÙùÛ«»", 'ÃãÍÌìÒòÕõ{}\\^_|~ÄäÖöß¥¤┃ÅåØø┏┓┗┛'];

export function getBasicCharacter(code: number): string {
  return BASIC[code - 0x20];
}

export function getSpecialCharacter(code: number): string {
  return SPECIAL[code - 0x30];
}

export function getExtendedCharacter(set: number, code: number): string {
  return EXTENDED[set][code - 0x20];
}
