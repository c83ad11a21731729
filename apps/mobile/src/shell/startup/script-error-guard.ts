import { log } from '@/lib/log'

/** An error within this time of the first frame is one of the launch itself. */
const LAUNCH_SETTLES_MS = 10_000

let committedAt: number | null = null

/** Errors that nothing caught are written down before the platform deals with them. */
export function installScriptErrorGuard(): void {
  const { ErrorUtils } = globalThis as {
    ErrorUtils?: {
      getGlobalHandler(): (error: unknown, isFatal?: boolean) => void
      setGlobalHandler(handler: (error: unknown, isFatal?: boolean) => void): void
    }
  }
  if (!ErrorUtils) return
  const next = ErrorUtils.getGlobalHandler()
  ErrorUtils.setGlobalHandler((error, isFatal) => {
    recordScriptError(error, 'uncaught')
    next(error, isFatal)
  })
}

export function noteRootCommitted(): void {
  committedAt ??= Date.now()
}

export function launchSettled(): boolean {
  return committedAt !== null && Date.now() - committedAt >= LAUNCH_SETTLES_MS
}

export function recordScriptError(error: unknown, kind: 'render' | 'uncaught'): void {
  const { message, stack } = error instanceof Error ? error : { message: String(error), stack: undefined }
  log('warn', 'lifecycle', 'script error', { kind, message, stack })
}
