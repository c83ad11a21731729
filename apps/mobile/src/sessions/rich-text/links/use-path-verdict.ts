import { useEffect, useReducer } from 'react'
import { type RemotePathVerdict, remotePathVerdicts, type StatPath } from './path-verdicts'

/** What a path on a computer is. Where nobody knows, `stat` is asked once; without it, whoever else finds out is heard. */
export function useRemotePathVerdict(
  key: string | null,
  absPath: string | null,
  stat: StatPath | undefined,
): RemotePathVerdict | undefined {
  const [, refresh] = useReducer((count: number) => count + 1, 0)
  useEffect(
    () =>
      key ? remotePathVerdicts.subscribeRemotePathVerdictChange((changed) => changed === key && refresh()) : undefined,
    [key],
  )
  const verdict = key ? remotePathVerdicts.peekRemotePathVerdictForRender(key) : undefined
  useEffect(() => {
    if (!key || absPath === null || !stat || verdict !== undefined) return
    void remotePathVerdicts.verifyRemotePathCached(key, absPath, stat)
  }, [key, absPath, stat, verdict])
  return verdict
}
