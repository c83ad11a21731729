/** At most `count` pieces of work at once; the others wait in the order of their arrival. */
export function createSlots(count: number): <Result>(work: () => Promise<Result>) => Promise<Result> {
  let free = count
  const waiting: (() => void)[] = []
  return async (work) => {
    if (free > 0) free--
    else await new Promise<void>((resolve) => waiting.push(resolve))
    try {
      return await work()
    } finally {
      // Handed on directly: a newcomer must not overtake whoever waited longest.
      const next = waiting.shift()
      if (next) next()
      else free++
    }
  }
}
