/** What the module scripts of this build and their looks weigh on their way, by script. The build tells it. */
declare const MODULE_BYTES: Readonly<Record<string, number>> | undefined;
const scriptBytes = typeof MODULE_BYTES === 'object' ? MODULE_BYTES : undefined;

/** Where nobody has told, as in tests. */
const USUAL_BYTES = 30_000;

export function getScriptBytes(name: string): number {
  return scriptBytes?.[name] ?? USUAL_BYTES;
}

/** Some videos ask for modules that this player doesn't have. */
export function isScriptBuilt(name: string): boolean {
  return !scriptBytes || name in scriptBytes;
}

declare const BUILD_NAME: string | undefined;
/** Scripts of two builds can meet in a page, but their classes don't fit each other. */
export const buildName = typeof BUILD_NAME === 'string' ? BUILD_NAME : 'source';
