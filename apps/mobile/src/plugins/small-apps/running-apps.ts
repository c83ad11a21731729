import { createStore } from '@/lib/store'

const MOST = 3
const running = createStore<readonly string[]>([])
const heights = new Map<string, number>()
const MOST_HEIGHTS = 200

/** The small apps that are alive: a few at once, the last ones that the user opened. */
export const runningApps = {
  store: running,
  open(id: string): void {
    running.set([...running.get().filter((other) => other !== id), id].slice(-MOST))
  },
  close(id: string): void {
    running.set(running.get().filter((other) => other !== id))
  },
  /** As tall as it was: a row that comes back moves nothing. */
  heightOf: (id: string): number | undefined => heights.get(id),
  keepHeight(id: string, height: number): void {
    heights.delete(id)
    heights.set(id, height)
    const [oldest] = heights.keys()
    if (heights.size > MOST_HEIGHTS && oldest) heights.delete(oldest)
  },
}
