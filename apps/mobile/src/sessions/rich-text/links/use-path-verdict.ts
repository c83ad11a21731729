import { useCallback, useEffect, useSyncExternalStore } from 'react'
import { type RemotePathVerdict, remotePathVerdicts, type StatPath } from './path-verdicts'

/** What a path on a computer is. Where nobody knows, `stat` is asked once; without it, whoever else finds out is heard. */
export function useRemotePathVerdict(
  key: string | null,
  absPath: string | null,
  stat: StatPath | undefined,
): RemotePathVerdict | undefined {
  const subscribe = useCallback(
    (refresh: () => void) =>
      remotePathVerdicts.subscribeRemotePathVerdictChange((changed) => changed === key && refresh()),
    [key],
  )
  const read = () => (key ? remotePathVerdicts.peekRemotePathVerdictForRender(key) : undefined)
  const verdict = useSyncExternalStore(subscribe, read, read)
  useEffect(() => {
    if (!key || absPath === null || !stat || verdict !== undefined) return
    void remotePathVerdicts.verifyRemotePathCached(key, absPath, stat)
  }, [key, absPath, stat, verdict])
  return verdict
}
