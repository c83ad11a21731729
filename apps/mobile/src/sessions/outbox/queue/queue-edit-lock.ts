export type QueueEditSignal = (clientId: string, isLocked: boolean) => unknown

/** The computer leaves a queued input alone while somebody edits it. */
export interface QueueEditLock {
  callback: QueueEditSignal
  clientId: string
  /** Settles when the computer has been told. */
  ready: Promise<void>
}

/** Of each lock the release that runs or has succeeded. */
const releases = new WeakMap<QueueEditLock, Promise<void>>()
const ignored = (work: Promise<unknown> | null | undefined) => Promise.resolve(work).catch(() => undefined)

/** The lock held so far is given back first. */
export function acquireQueueEditLock(
  previous: QueueEditLock | null | undefined,
  clientId: string,
  callback: QueueEditSignal,
): QueueEditLock {
  if (previous?.clientId === clientId) return previous
  const before = previous && ignored(releaseQueueEditLock(previous))
  const ready = (async () => {
    await before
    await callback(clientId, true)
  })()
  ready.catch(() => undefined)
  return { callback, clientId, ready }
}

export function releaseQueueEditLock(lock: QueueEditLock): Promise<void> {
  const known = releases.get(lock)
  if (known) return known
  const release = (async () => {
    await ignored(lock.ready)
    await lock.callback(lock.clientId, false)
  })()
  releases.set(lock, release)
  release.catch(() => {
    if (releases.get(lock) === release) releases.delete(lock)
  })
  return release
}

export async function releaseQueueEditLockAfter(lock: QueueEditLock, pending?: Promise<unknown>): Promise<void> {
  await ignored(pending)
  await releaseQueueEditLock(lock)
}

/** Saves an edit under its lock. Refused or failed, the edit goes on and the lock stays. */
export async function commitQueueEdit(lock: QueueEditLock, commit: () => Promise<boolean>): Promise<boolean> {
  await lock.ready
  if (!(await commit())) return false
  await releaseQueueEditLock(lock)
  return true
}
