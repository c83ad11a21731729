import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { i18n } from '@/i18n/i18n'
import type { Clock } from '@/lib/clock'
import { WordedError } from '@/lib/coded-error'
import { randomUuid } from '@/platform/device/crypto'
import {
  type PendingPrecreatedWorktree,
  parseDiscardPrecreatedAck,
  type WorktreeLedger,
} from '../worktrees/worktree-ledger'
import { buildWorktreeCreateRequest, parseWorktreeCreateResult, type WorktreePlan } from '../worktrees/worktree-rules'
import type { CreationHost } from './create-session'

interface WorktreeOrder {
  accountId: string
  sessionId: string
  deviceId: string
  plan: WorktreePlan
}

/** Has the computer make a worktree for a session. The ledger knows of it before the computer does. */
export async function makeWorktree(
  { accountId, sessionId, deviceId, plan }: WorktreeOrder,
  ledger: WorktreeLedger,
  { openLink, transport }: CreationHost,
  { check, clock }: { check: () => void; clock: Clock },
) {
  const recoveryKey = randomUuid()
  const createdAt = clock.now()
  const reserved: PendingPrecreatedWorktree = { sessionId, deviceId, createdAt, phase: 'reserved', recoveryKey }
  const register = async (worktree: PendingPrecreatedWorktree) => {
    const isKept = await ledger.registerPendingPrecreatedWorktree(accountId, worktree)
    check()
    if (!isKept) throw new WordedError(i18n.t('session.new.worktreeCleanupPending'))
  }
  const forget = () => ledger.forgetPendingPrecreatedWorktree(accountId, reserved)

  await register(reserved)
  const request = buildWorktreeCreateRequest(plan, { sessionId, recoveryKey, now: createdAt })
  // The same key is the same worktree, however often it is asked for.
  const answer = await withTransientRemoteRetry(
    async () => {
      check()
      await openLink(deviceId)
      check()
      return transport.worktree.create({ ...request })
    },
    { clock },
  )
  check()
  const made = parseWorktreeCreateResult(answer, request)
  if (!made) throw new WordedError(i18n.t('session.new.worktreeCleanupPending'))
  if ('refusal' in made) {
    await forget()
    throw new WordedError(made.refusal)
  }
  const { path } = made
  await register({ ...reserved, path, phase: 'precreated' })
  return {
    path,
    /** From here on only the computer knows whether the worktree has its session. */
    noteSessionAsked: () => register({ ...reserved, path, phase: 'session-create-started' }),
    forget,
    /** Takes it back when no session was made of it; true once the computer has said so. */
    async cancel(): Promise<boolean> {
      try {
        await openLink(deviceId)
        const isGone = parseDiscardPrecreatedAck(await transport.worktree.cancelPrecreated({ sessionId, recoveryKey }))
        if (isGone) await forget()
        return isGone !== null
      } catch {
        return false
      }
    },
  }
}
