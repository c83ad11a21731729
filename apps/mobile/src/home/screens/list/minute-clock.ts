import { useSyncExternalStore } from 'react'
import { Listeners } from '@/lib/listeners'

const MINUTE = 60_000

const watchers = new Listeners()
let now = Date.now()
let timer: ReturnType<typeof setInterval> | null = null

function subscribe(listener: () => void): () => void {
  if (watchers.size === 0) {
    timer = setInterval(() => {
      now = Date.now()
      watchers.emit()
    }, MINUTE)
  }
  const leave = watchers.add(listener)
  return () => {
    leave()
    if (watchers.size > 0 || timer === null) return
    clearInterval(timer)
    timer = null
  }
}
/** A clock that rested would tell an old time to the first who asks again. */
function read(): number {
  if (watchers.size === 0 && Date.now() - now >= MINUTE) now = Date.now()
  return now
}

/** One timer for all ages on the screen. */
export const useMinuteNow = (): number => useSyncExternalStore(subscribe, read, read)
