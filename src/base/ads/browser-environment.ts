/** Adds parameters that describe the browser to an ad server. */
export function addBrowserEnvironmentParams(params: Record<string, unknown>): void {
  const { plugins, mimeTypes } = navigator;
  Object.assign(params, {
    u_tz: -new Date().getTimezoneOffset(),
    u_his: history.length,
    u_java: Boolean(navigator.javaEnabled?.()),
    u_h: screen.height,
    u_w: screen.width,
    u_ah: screen.availHeight,
    u_aw: screen.availWidth,
    u_cd: screen.colorDepth,
  });
  if (plugins) params.u_nplug = plugins.length;
  if (mimeTypes) params.u_nmime = mimeTypes.length;
}

/** Returns the time that all ad requests of the page contain, whichever script sends them. */
export function getPageTime(): number {
  return performance.timing.navigationStart;
}

const SAME_AS_TOP = 0;
const BELOW_TOP = 1;
const BELOW_OTHER_SITE = 2;

/** Returns whether this page is the one at the top, is inside it, or is inside a page of another site. */
export function getFrameRelation(): number {
  try {
    return window.top!.location.href === location.href ? SAME_AS_TOP : BELOW_TOP;
  } catch {
    return BELOW_OTHER_SITE;
  }
}

export function buildPageContextParams(): Record<string, unknown> {
  const params = { dt: getPageTime(), flash: '0', frm: getFrameRelation() };
  addBrowserEnvironmentParams(params);
  return params;
}
