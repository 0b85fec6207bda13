/** Download size in bytes of each module's script and styles. The build inserts this value. */
declare const MODULE_BYTES: Readonly<Record<string, number>> | undefined;
const scriptBytes = typeof MODULE_BYTES === 'object' ? MODULE_BYTES : undefined;

/** Bytes that a script is assumed to have if the build hasn't inserted its size, as in tests. */
const USUAL_BYTES = 30_000;

export function getScriptBytes(name: string): number {
  return scriptBytes?.[name] ?? USUAL_BYTES;
}

/** Whether this build has the script. Some videos ask for modules that this player doesn't include. */
export function isScriptBuilt(name: string): boolean {
  return !scriptBytes || name in scriptBytes;
}

declare const BUILD_NAME: string | undefined;
/** Identifies the build. A page may contain scripts of two builds, and their classes must not be mixed. */
export const buildName = typeof BUILD_NAME === 'string' ? BUILD_NAME : 'source';
