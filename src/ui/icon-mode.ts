let spriteIcons = false;

/** Makes all later icons of the page images of the style sheet instead of drawings. */
export function useSpriteIcons(use: boolean): void {
  spriteIcons = use;
}

export function areIconsSprites(): boolean {
  return spriteIcons;
}
