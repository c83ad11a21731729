/*
 * Polls the state of an account deletion while enabled and gives the component the latest answer.
 * One effect owns the timer: it asks at once and then every 30 seconds, and it ends on a final
 * answer, an unusable receipt or an unmount.
 */
import { useEffect, useState } from 'react'
import { errorCode } from '@/lib/coded-error'
import { useAuth } from '../auth-context'
import type { AccountDeletionStatus } from '../service/auth-schemas'

const POLL_MS = 30_000

/** Follows a deletion that was asked for on this phone, until it is over or called off. */
export function useAccountDeletionStatus(enabled: boolean): AccountDeletionStatus | null {
  const { getAccountDeletionStatus, clearAccountDeletionReceipt } = useAuth()
  const [status, setStatus] = useState<AccountDeletionStatus | null>(null)
  useEffect(() => {
    if (!enabled) {
      setStatus(null)
      return
    }
    let stopped = false
    const stop = () => {
      stopped = true
      clearInterval(timer)
    }
    const forget = () => void clearAccountDeletionReceipt().catch(() => undefined)
    const poll = async () => {
      try {
        const next = await getAccountDeletionStatus()
        // An answer that comes after the stop must not overwrite newer state; an empty one keeps
        // the last status, and polling goes on.
        if (stopped || !next) return
        if (next.status === 'cancelled') {
          stop()
          forget()
          setStatus(null)
          return
        }
        setStatus(next)
        if (next.status === 'completed') stop()
      } catch (error) {
        if (stopped) return
        // Codes other than the two below leave the timer running, so the next tick simply asks
        // again.
        const code = errorCode(error)
        if (code === 'ACCOUNT_DELETION_RECEIPT_INVALID') {
          stop()
          forget()
        } else if (code === 'INVALID_RESPONSE') {
          stop()
          setStatus(null)
        }
      }
    }
    const timer = setInterval(poll, POLL_MS)
    void poll()
    return stop
  }, [enabled, getAccountDeletionStatus, clearAccountDeletionReceipt])
  return status
}
