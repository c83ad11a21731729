/*
 * Merges overlapping requests for a sync: calls made while a pass is under way share its promise,
 * and one further pass serves them together.
 */
import { useCallback, useLayoutEffect, useRef, useState } from 'react'

/** Runs a task one at a time; asked again meanwhile, it runs once more. */
export function createRemoteSyncRunner(task: () => Promise<unknown>) {
  let again = false
  let drain: Promise<void> | null = null
  const runAll = async () => {
    do {
      // Cleared before the task starts, so that a request made during the task is not lost.
      again = false
      // A failing task ends the loop, even if another pass was asked for, and the failure reaches
      // each caller that shares the promise.
      await task()
    } while (again)
  }
  return {
    isRunning: () => drain !== null,
    run(): Promise<void> {
      if (drain) {
        again = true
        return drain
      }
      drain = runAll().finally(() => {
        drain = null
      })
      return drain
    },
  }
}

export function useRemoteSyncTask(task: () => Promise<unknown>) {
  const latest = useRef(task)
  useLayoutEffect(() => {
    latest.current = task
  }, [task])
  // Made once for the component; it reads the ref at each pass and so runs the latest task.
  const [runner] = useState(() => createRemoteSyncRunner(() => latest.current()))
  return useCallback(() => runner.run(), [runner])
}
