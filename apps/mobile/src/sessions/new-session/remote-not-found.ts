import { errorCode, errorMessage } from '@/lib/coded-error'

const NOT_FOUND = /^(?:Error invoking remote method(?: '[^']*')?: Error: )?\[NOT_FOUND\](?:\s|$)/

/** The computer itself says that there is no such thing; that it lacks the call is something else. */
export function isExplicitRemoteNotFoundError(error: unknown): boolean {
  const message = errorMessage(error)
  if (/no local IPC handler|handler not registered|no handler registered/i.test(message)) return false
  return errorCode(error)?.trim().toUpperCase() === 'NOT_FOUND' || NOT_FOUND.test(message)
}
