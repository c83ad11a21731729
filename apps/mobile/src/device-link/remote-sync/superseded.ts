const SUPERSEDED = 'Remote sync superseded'

/** What a read fails with that a newer one has overtaken; nobody shows it. */
export const supersededError = (): Error => new Error(SUPERSEDED)
export const isSupersededError = (error: unknown): boolean => error instanceof Error && error.message === SUPERSEDED

/** Settles with the started operation, or at once when the signal fires; the operation itself goes on unheard. */
export function waitForRemoteSync<Result>(signal: AbortSignal, start: () => Promise<Result>): Promise<Result> {
  if (signal.aborted) return Promise.reject(supersededError())
  return new Promise((resolve, reject) => {
    const overtaken = () => reject(supersededError())
    signal.addEventListener('abort', overtaken, { once: true })
    const release = () => signal.removeEventListener('abort', overtaken)
    try {
      start().then(resolve, reject).finally(release)
    } catch (error) {
      release()
      reject(error)
    }
  })
}
