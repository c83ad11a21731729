import { type Href, router } from 'expo-router'
import { useCallback, useRef } from 'react'
import { frontScreen } from './front-screen'
import type { Destination } from './task-list-destinations'

/** A second tap on the same thing, on the same screen and within this time, is the same wish. */
const REPEAT_MS = 600

export type Push = (destination: Destination) => void

export const pushRoute: Push = (destination) => router.push(destination as Href)

/** Goes to a route once, however often an impatient finger taps. */
export function useGuardedPush(navigate: Push = pushRoute): Push {
  const last = useRef<{ destination: string; from: unknown; at: number } | null>(null)
  const latest = useRef(navigate)
  latest.current = navigate
  return useCallback((destination) => {
    const wish = { destination: JSON.stringify(destination), from: frontScreen.get(), at: Date.now() }
    const before = last.current
    last.current = wish
    const isSame = before?.destination === wish.destination && before.from === wish.from
    if (isSame && wish.at - before.at < REPEAT_MS) return
    latest.current(destination)
  }, [])
}
