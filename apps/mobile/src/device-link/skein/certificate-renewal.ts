import { type Clock, systemClock, type Timer } from '@/lib/clock'

const LONGEST_WAIT_MS = 21_600_000

export interface RenewedCertificate {
  /** Milliseconds since the epoch. */
  expiresAt(): number
  /** Asked each time: some need no renewal, or none any more. */
  isNeeded(): boolean
  renew(): Promise<void>
  /** How long before its end it is renewed. */
  marginMs?: number
  retryMs?: number
  clock?: Clock
}

/** Keeps what somebody has certified good for as long as a socket lives on it. */
export function keepCertificateFresh(certificate: RenewedCertificate) {
  const { expiresAt, isNeeded, renew, marginMs = 86_400_000, retryMs = 60_000, clock = systemClock } = certificate
  let timer: Timer | null = null
  let isRenewing = false
  let isEnded = false

  function plan(waitMs: number): void {
    clock.clearTimeout(timer)
    timer = isEnded || !isNeeded() ? null : clock.setTimeout(() => void renewNow(), waitMs)
  }
  const planNext = () => plan(Math.min(LONGEST_WAIT_MS, Math.max(retryMs, expiresAt() - clock.now() - marginMs)))

  async function renewNow(): Promise<void> {
    if (isRenewing || isEnded || !isNeeded()) return
    isRenewing = true
    try {
      await renew()
      planNext()
    } catch {
      plan(retryMs)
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
