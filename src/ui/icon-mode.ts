let spriteIcons = false;

/** Sets whether the icons made from now on are images from the style sheet, instead of SVG drawings. */
export function useSpriteIcons(use: boolean): void {
  spriteIcons = use;
}

export function areIconsSprites(): boolean {
  return spriteIcons;
}
