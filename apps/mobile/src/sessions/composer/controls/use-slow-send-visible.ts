import { useEffect, useState } from 'react'

const SLOW_SEND_NOTICE_DELAY_MS = 8_000

/** True once a send that began then has taken long; null is no send. */
export function useSlowSendVisible(startedAt: number | null): boolean {
  const [slowSince, setSlowSince] = useState<number | null>(null)
  useEffect(() => {
    if (startedAt === null) return
    const timer = setTimeout(
      () => setSlowSince(startedAt),
      Math.max(0, startedAt + SLOW_SEND_NOTICE_DELAY_MS - Date.now()),
    )
    return () => clearTimeout(timer)
  }, [startedAt])
  return startedAt !== null && slowSince === startedAt
}
