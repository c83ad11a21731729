/*
 * Supplies the entries for a mention from the cache and from scans on the computer. A cached list
 * is shown at once, and a scan follows when it is stale or was cut short. If a full scan is cut
 * short and something was typed, a second scan asks for that query alone. Its result is shown but
 * never cached, because the cache key holds no query.
 */
import { useEffect, useRef, useState } from 'react'
import type { AtResource } from 'tamber-shared/records'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { type AtResourceEntry, readAtResources } from './at-resources'
import {
  AT_RESOURCE_QUERY_DEBOUNCE_MS,
  buildComposerPaletteCacheKey,
  readAtResourceScanCache,
  writeAtResourceScanCache,
} from './palette-cache'
import type { PaletteList, PalettePlace } from './use-slash-commands'

const SCAN_CAP = 2_000

export interface AtResourceList extends PaletteList<AtResourceEntry> {
  /** There are more than were listed. */
  truncated: boolean
}
/**
 * One shared object, so setting it again while nothing is mentioned changes no state and causes no
 * further update.
 */
const EMPTY: AtResourceList = { entries: [], truncated: false, loading: false, error: null }

/** The files, folders and agents that a message can mention. `query` is null while nothing is being mentioned. */
export function useAtResources(place: PalettePlace | null, query: string | null): AtResourceList {
  const [list, setList] = useState(EMPTY)
  // The effect depends on the key's text and reads the place through this ref, so a new but equal
  // object does not start another scan.
  const latest = useRef(place)
  latest.current = place
  const key = place?.workingDir && buildComposerPaletteCacheKey(place.deviceId, place.agentKind, place.workingDir)
  const typed = query?.trim() ?? null

  useEffect(() => {
    const at = latest.current
    // An empty query is not null: a bare "@" still lists everything.
    if (!at || !key || typed === null) {
      setList(EMPTY)
      return
    }
    const cached = readAtResourceScanCache(key)
    const show = (items: AtResource[], truncated: boolean) =>
      setList({ entries: readAtResources(items), truncated, loading: false, error: null })
    if (cached) show(cached.result.items, cached.result.truncated)
    // A list that is fresh and complete needs no scan for any query; this hook does not filter it.
    if (cached?.fresh && !cached.result.truncated) return
    if (!cached) setList((before) => ({ ...before, loading: true, error: null }))

    let isCurrent = true
    // Opening the link is inside the retried step, so another try opens it again. An answer
    // without success is thrown, to reach the same handling as a lost connection.
    const scan = (wanted?: string) =>
      withTransientRemoteRetry(async () => {
        await at.openLink(at.deviceId)
        const { agentKind, workingDir } = at
        const answer = await at.transport.scanAtResources(agentKind, {
          ...{ workingDir, cap: SCAN_CAP },
          ...(wanted && { query: wanted }),
        })
        if (!answer.success) throw new Error(answer.error || 'resource scan failed')
        return { items: Array.isArray(answer.items) ? answer.items : [], truncated: answer.truncated === true }
      })
    const run = async () => {
      // When the cached list is known to be cut short, the full scan is skipped and the query is
      // asked for directly.
      const isNarrowed = cached?.result.truncated === true && typed !== ''
      const found = await scan(isNarrowed ? typed : undefined)
      if (!isCurrent) return
      show(found.items, found.truncated)
      if (isNarrowed) return
      writeAtResourceScanCache(key, found)
      if (!found.truncated || !typed) return
      // If the second scan fails, the wider list already shown stays.
      const narrowed = await scan(typed).catch(() => null)
      if (narrowed && isCurrent) show(narrowed.items, narrowed.truncated)
    }
    const timer = setTimeout(
      () =>
        run().catch((error) => {
          // With a cached list on screen the error is kept quiet and the old entries remain.
          if (isCurrent && !cached) setList({ ...EMPTY, error: humanizeRemoteError(error) })
        }),
      typed ? AT_RESOURCE_QUERY_DEBOUNCE_MS : 0,
    )
    return () => {
      // The flag silences a scan that is already running; clearing the timer stops one that has
      // not begun.
      isCurrent = false
      clearTimeout(timer)
    }
  }, [key, typed])
  return list
}
