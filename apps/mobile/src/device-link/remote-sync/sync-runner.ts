import { useCallback, useLayoutEffect, useRef, useState } from 'react'

/** Runs a task one at a time; asked again meanwhile, it runs once more. */
export function createRemoteSyncRunner(task: () => Promise<unknown>) {
  let again = false
  let drain: Promise<void> | null = null
  /** False from the last pass on: who asks before the promise has settled wants another one. */
  let isDraining = false
  const runAll = async () => {
    try {
      do {
        again = false
        await task()
      } while (again)
    } finally {
      isDraining = false
    }
  }
  return {
    isRunning: () => isDraining,
    run(): Promise<void> {
      if (drain && isDraining) {
        again = true
        return drain
      }
      isDraining = true
      drain = runAll()
      return drain
    },
  }
}

export function useRemoteSyncTask(task: () => Promise<unknown>) {
  const latest = useRef(task)
  useLayoutEffect(() => {
    latest.current = task
  }, [task])
  const [runner] = useState(() => createRemoteSyncRunner(() => latest.current()))
  return useCallback(() => runner.run(), [runner])
}
