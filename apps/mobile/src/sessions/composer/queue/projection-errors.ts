export const CODEX_RESUME_NOT_READY_MARKER = '[CODEX_RESUME_NOT_READY]'
const PI_IMAGE_INPUT_UNSUPPORTED_MARKER = '[PI_IMAGE_INPUT_UNSUPPORTED]'

export const isCodexResumeNotReadyProjectionError = (error: string): boolean =>
  error.includes(CODEX_RESUME_NOT_READY_MARKER)
export const isPiImageInputUnsupportedProjectionError = (error: string): boolean =>
  error.includes(PI_IMAGE_INPUT_UNSUPPORTED_MARKER)

/** The text for an error of the queue that has words of its own. */
export function inputProjectionErrorI18nKey(error: string): string | null {
  if (isCodexResumeNotReadyProjectionError(error)) return 'message.queue.codexResumeNotReady'
  return isPiImageInputUnsupportedProjectionError(error) ? 'message.queue.piImageInputUnsupported' : null
}
