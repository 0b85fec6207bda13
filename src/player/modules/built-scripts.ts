/** Download size in bytes of each module's script and styles. The build inserts this value. */
declare const MODULE_BYTES: Readonly<Record<string, number>> | undefined;
const scriptBytes = typeof MODULE_BYTES === 'object' ? MODULE_BYTES : undefined;

/** Used if the build hasn't inserted any sizes, as in tests. */
const USUAL_BYTES = 30_000;

export function getScriptBytes(name: string): number {
  return scriptBytes?.[name] ?? USUAL_BYTES;
}

/** Whether this build has the script. Some videos ask for modules that this player doesn't have. */
export function isScriptBuilt(name: string): boolean {
  return !scriptBytes || name in scriptBytes;
}

declare const BUILD_NAME: string | undefined;
/** Identifies the build. A page may have scripts of two builds, whose classes don't fit together. */
export const buildName = typeof BUILD_NAME === 'string' ? BUILD_NAME : 'source';
