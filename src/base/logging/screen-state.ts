import { getConfigValueOrUndefined, setConfigValues } from '../page/config-registry';

const SCREEN_NONCE = 'client-screen-nonce';
const ROOT_VE_TYPE = 'ROOT_VE_TYPE';

/**
 * Returns the setting's key for a screen. The key has the screen's number, except for screen 0, the page's main screen.
 */
function screenKey(name: string, index: number): string {
  return index ? `${name}.${index}` : name;
}

/** Returns the id by which the service knows the screen that the viewer sees. */
export function getCurrentCsn(index = 0): string | null {
  const nonce = getConfigValueOrUndefined<string>(screenKey(SCREEN_NONCE, index));
  if (nonce || index) return nonce || null;
  return getConfigValueOrUndefined<string>('EVENT_ID') || null;
}

export function getRootVeType(index = 0): number | undefined {
  return getConfigValueOrUndefined(screenKey(ROOT_VE_TYPE, index));
}

export function storeMainScreen(csn: string, rootVeType: number): void {
  setConfigValues({ [SCREEN_NONCE]: csn, [ROOT_VE_TYPE]: rootVeType });
}
