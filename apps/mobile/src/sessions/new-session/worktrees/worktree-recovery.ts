/*
 * Walks the pending worktrees of one account in turn and settles each on its own computer. An
 * entry leaves the ledger only once its session is found to exist or the computer acknowledges the
 * discard; otherwise it stays for a later run. `isCurrent` is asked again between steps, because
 * the state a run began with may have changed during an await.
 */
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import type { Clock } from '@/lib/clock'
import { asRecord } from '@/lib/read-record'
import { isExplicitRemoteNotFoundError } from '../remote-not-found'
import { type PendingPrecreatedWorktree, parseDiscardPrecreatedAck, type WorktreeLedger } from './worktree-ledger'

export interface WorktreeRecoveryOptions {
  ledger: Pick<WorktreeLedger, 'listPendingPrecreatedWorktrees' | 'forgetPendingPrecreatedWorktree'>
  openLink: (deviceId: string) => Promise<unknown>
  /** Fails when the computer cannot tell. */
  isSessionClaimed: (deviceId: string, sessionId: string) => Promise<boolean>
  cancelPrecreated: (deviceId: string, worktree: object) => Promise<unknown>
  /** Somebody still works on this one. */
  shouldDefer: (worktree: PendingPrecreatedWorktree) => boolean
  isCurrent: () => boolean
  clock?: Clock
}

/** Takes back the worktrees that an earlier run has asked for and whose sessions were never made. */
export async function recoverPendingPrecreatedWorktrees(
  accountId: string,
  options: WorktreeRecoveryOptions,
): Promise<void> {
  const { ledger, isCurrent, shouldDefer } = options
  for (const worktree of await ledger.listPendingPrecreatedWorktrees(accountId)) {
    if (!isCurrent()) return
    if (shouldDefer(worktree)) continue
    // A failure that outlasts the retry leads to one more claim check. If that fails too, false
    // keeps the entry, so a computer out of reach loses nothing.
    const isSettled = await withTransientRemoteRetry(() => settle(worktree, options), {
      maxAttempts: 2,
      ...(options.clock && { clock: options.clock }),
    }).catch(
      // The session may have been made after all.
      () => options.isSessionClaimed(worktree.deviceId, worktree.sessionId).catch(() => false),
    )
    if (isSettled && isCurrent()) await ledger.forgetPendingPrecreatedWorktree(accountId, worktree)
  }
}

async function settle(worktree: PendingPrecreatedWorktree, options: WorktreeRecoveryOptions): Promise<boolean> {
  const { deviceId, sessionId, recoveryKey, path } = worktree
  const { isCurrent } = options
  if (!isCurrent()) return false
  await options.openLink(deviceId)
  if (!isCurrent()) return false
  // This must come before the discard: a claimed session still needs its worktree, so its entry is
  // forgotten without cancelling anything.
  if (await options.isSessionClaimed(deviceId, sessionId)) return true
  if (!isCurrent()) return false
  // An entry with a recovery key is named by that key; one without is named by its path.
  const answer = await options.cancelPrecreated(
    deviceId,
    recoveryKey ? { sessionId, recoveryKey } : { sessionId, path },
  )
  if (!parseDiscardPrecreatedAck(answer)) throw new Error('Invalid pre-created worktree discard acknowledgement')
  return true
}

/** Only the computer's own "not found" proves that a session does not exist. */
export async function isExactRemoteSessionClaimed(
  sessionId: string,
  get: (sessionId: string) => Promise<unknown>,
): Promise<boolean> {
  let answer: unknown
  try {
    answer = await get(sessionId)
  } catch (error) {
    if (isExplicitRemoteNotFoundError(error)) return false
    throw error
  }
  // An answer without the asked id proves nothing. Returning false here would let `settle` discard
  // a worktree that may be in use.
  if (asRecord(answer)?.id !== sessionId) throw new Error('Invalid remote session ownership response')
  return true
}
