let spriteIcons = false;

/**
 * Chooses how the icons that are made from now on look: `true` for images from the style sheet, `false` for SVG
 * drawings.
 */
export function useSpriteIcons(use: boolean): void {
  spriteIcons = use;
}

export function areIconsSprites(): boolean {
  return spriteIcons;
}
