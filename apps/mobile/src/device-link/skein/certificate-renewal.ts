import { type Clock, systemClock, type Timer } from '@/lib/clock'

const RETRY_MS = 60_000
const LONGEST_WAIT_MS = 21_600_000
const BEFORE_END_MS = 86_400_000

export interface RenewedCertificate {
  /** Milliseconds since the epoch. */
  expiresAt(): number
  /** Relays of the user's own give certificates that need no renewal. */
  isNeeded(): boolean
  renew(): Promise<void>
  clock?: Clock
}

/** Keeps the phone's certificate good for as long as a socket lives on it. */
export function keepCertificateFresh({ expiresAt, isNeeded, renew, clock = systemClock }: RenewedCertificate) {
  let timer: Timer | null = null
  let isRenewing = false
  let isEnded = false

  function plan(waitMs: number): void {
    clock.clearTimeout(timer)
    timer = isEnded || !isNeeded() ? null : clock.setTimeout(() => void renewNow(), waitMs)
  }
  const planNext = () => plan(Math.min(LONGEST_WAIT_MS, Math.max(RETRY_MS, expiresAt() - clock.now() - BEFORE_END_MS)))

  async function renewNow(): Promise<void> {
    if (isRenewing || isEnded || !isNeeded()) return
    isRenewing = true
    try {
      await renew()
      planNext()
    } catch {
      plan(RETRY_MS)
    } finally {
      isRenewing = false
    }
  }

  planNext()
  return {
    renewNow,
    end() {
      isEnded = true
      clock.clearTimeout(timer)
    },
  }
}
