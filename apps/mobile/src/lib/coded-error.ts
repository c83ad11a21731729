export { CodedError } from 'tamber-shared/coded-error'

/** An error whose message is a sentence for the user, in their language already. */
export class WordedError extends Error {
  override readonly name = 'WordedError'
}

/** The `code` that an error carries, whatever its class. For failures of a computer use `remoteErrorCode`. */
export function errorCode(error: unknown): string | null {
  const code = (error as { code?: unknown } | null | undefined)?.code
  return typeof code === 'string' ? code : null
}

/** The form in which codes travel inside texts: "[INVALID_PARAMS] invalid agentKind". */
export function bracketed(code: string, text: string): string {
  return `[${code}] ${text}`
}

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
