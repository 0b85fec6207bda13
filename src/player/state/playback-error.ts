export { type ErrorDetails, formatErrorDetails, PlaybackError } from '../../base/logging/error-with-details';

/** Describes the error of a playback, for the viewer and for reports. */
export interface PlayerErrorInfo {
  readonly errorCode: string;
  /** Details for error reports: text from `formatErrorDetails`, or a short name of the step that failed. */
  readonly errorDetail?: string;
  readonly message: string;
  /** Key of the message in the page's table of texts. Missing if the message is a text that isn't in the table. */
  readonly messageKey?: string;
  /** A second text, which is shown under the message. May be empty. */
  readonly subreason: string;
}

/**
 * The player's error codes for the error numbers of a media element. Elements can have other errors, for which there is
 * no code.
 */
const MEDIA_ELEMENT_ERRORS: Readonly<Record<number, string>> = {
  2: 'progressive.net.retryexhausted',
  3: 'fmt.decode',
  4: 'fmt.unplayable',
};

export function getMediaElementErrorCode(element: { getErrorCode(): number | null }): string | undefined {
  return MEDIA_ELEMENT_ERRORS[element.getErrorCode() ?? 0];
}

const UNMASKED_RENDERER = 37446;

let gpuRendererName: string | undefined;

/** Returns the name of the graphics renderer, for error reports. Returns "" if the page can't use WebGL. */
export function getGpuRendererName(): string {
  return (gpuRendererName ??= readGpuRendererName());
}

function readGpuRendererName(): string {
  try {
    const context = document.createElement('canvas').getContext('webgl');
    context?.getExtension('WEBGL_debug_renderer_info');
    const name: unknown = context?.getParameter(UNMASKED_RENDERER);
    // The context is released at once, because a page can have only a few.
    context?.getExtension('WEBGL_lose_context')?.loseContext();
    return String(name ?? '').replace(/[ :]/g, '_');
  } catch {
    return '';
  }
}
