export { type ErrorDetails, formatErrorDetails, PlaybackError } from '../../base/logging/error-with-details';

/** Describes the error of a playback, for the viewer and for reports. */
export interface PlayerErrorInfo {
  readonly errorCode: string;
  /** Details in their text form, or a short marker of the failing step. */
  readonly errorDetail?: string;
  readonly message: string;
  /** Key of the message in the table of texts. Missing if the failing step has passed its own text. */
  readonly messageKey?: string;
  /** Shown under the message; may be empty. */
  readonly subreason: string;
}

/** The player's error codes for the error numbers of a media element. Other numbers have none. */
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

/** Returns the name of the graphics renderer, for error details and reports. Empty if the page has no WebGL. */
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
