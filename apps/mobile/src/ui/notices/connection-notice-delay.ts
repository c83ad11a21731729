import { useEffect, useState } from 'react'

/** A connection that recovers within this time was never worth a word. */
export const CONNECTION_NOTICE_DELAY_MS = 3000

export function scheduleConnectionNotice(show: () => void, delayMs = CONNECTION_NOTICE_DELAY_MS): () => void {
  const timer = setTimeout(show, delayMs)
  return () => clearTimeout(timer)
}

/** One step of the delayed flag. Returns what cancels the timer that it started. */
export function updateConnectionNoticeVisibility(
  condition: boolean,
  shown: boolean,
  setShown: (shown: boolean) => void,
  immediate = false,
  delayMs?: number,
): (() => void) | undefined {
  if (!condition) setShown(false)
  else if (immediate) setShown(true)
  else if (!shown) return scheduleConnectionNotice(() => setShown(true), delayMs)
  return undefined
}

/** True once the condition has lasted long enough to be told; false again as soon as it ends. */
export function useDelayedConnectionNotice(condition: boolean, immediate = false, delayMs?: number): boolean {
  const [shown, setShown] = useState(false)
  useEffect(
    () => updateConnectionNoticeVisibility(condition, shown, setShown, immediate, delayMs),
    [condition, shown, immediate, delayMs],
  )
  return condition && (immediate || shown)
}
