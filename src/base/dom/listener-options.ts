const probed: Record<string, boolean> = {};

/** Whether the browser reads `name` from the options object of its add-listener operation. Asked once. */
function readsListenerOption(name: 'capture' | 'passive'): boolean {
  if (name in probed) return probed[name];
  probed[name] = false;
  const options = Object.defineProperty({}, name, {
    get() {
      probed[name] = true;
      return false;
    },
  });
  try {
    (window as EventTarget).addEventListener('test', null, options);
  } catch {
    // A browser that refuses the probe reads no options.
  }
  return probed[name];
}

/** Whether listeners may be added with an options object instead of the capture flag. */
export function supportsListenerOptions(): boolean {
  return readsListenerOption('capture');
}

export function supportsPassiveListeners(): boolean {
  return readsListenerOption('passive');
}

/** Passive options stay where the browser knows them; other options come down to their capture flag. */
export function normalizeListenerOptions(
  options?: AddEventListenerOptions,
): AddEventListenerOptions | boolean | undefined {
  if (!options) return undefined;
  return options.passive && supportsPassiveListeners() ? options : Boolean(options.capture);
}
