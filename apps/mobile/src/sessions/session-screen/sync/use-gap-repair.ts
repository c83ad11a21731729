/*
 * Looks for holes in the stored messages of an open session and fills them from the computer.
 * useGapRepair waits until the history is confirmed for this connection and no sync is running,
 * and does nothing where a ready remote history view exists. Each gap that settles is noted in the
 * visit and raises a counter, which runs the effect again for the next one until no gap is left or
 * a limit is reached. fillGap supplies the page reads and store writes, while a run number and the
 * message authority decide whether its outcome still counts.
 */
import { useEffect, useRef, useState } from 'react'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { createPageSizes, listMessagesWithPayloadRetry } from '@/device-link/remote-sync/message-window-paging'
import {
  backfillHistoryWindowGap,
  findHistoryWindowGap,
  HISTORY_BACKFILL_MAX_GAPS_PER_VISIT,
  HISTORY_GAP_MAX_CONSIDERED_PER_VISIT,
  HISTORY_GAP_PROBE_LIMIT,
  type HistoryWindowGap,
  historyWindowGapKey,
} from '../../history-view/reads/history-gaps'
import { findRemoteHistoryView } from '../../history-view/reads/remote-history-views'
import type { MessageAuthority } from '../../store/messages/session-message-lifecycle'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import type { SessionPlace } from '../session-place'
import { historyConfirmationKey, type SessionDetailSync } from './use-session-detail-sync'

/** What has been looked at since the screen opened. */
interface Visit {
  connectionEpoch: number
  /**
   * The three sets hold gap keys, and together they tell the search which gaps have been dealt
   * with.
   */
  contiguous: Set<string>
  backfilled: Set<string>
  /** Tried again on the next connection. */
  failed: Set<string>
}
const newVisit = (connectionEpoch: number): Visit => ({
  connectionEpoch,
  contiguous: new Set(),
  backfilled: new Set(),
  failed: new Set(),
})

/** Fills in what was written while the phone was away: the newest hole first, one at a time, a few for each visit. */
export function useGapRepair(
  { deviceId, sessionId }: SessionPlace,
  connectionEpoch: number,
  { confirmedHistoryKey, isSyncing }: Pick<SessionDetailSync, 'confirmedHistoryKey' | 'isSyncing'>,
): void {
  const transport = useMobileTamberTransport(deviceId)
  const visit = useRef<Visit | null>(null)
  // Raised by each start and each cleanup, so that a backfill still under way finds that it is no
  // longer the current one.
  const run = useRef(0)
  // Serves only as an effect dependency: the visit is a ref, and adding to its sets would not
  // cause a render.
  const [settled, setSettled] = useState(0)
  const isConfirmed = confirmedHistoryKey === historyConfirmationKey(sessionId, connectionEpoch)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each backfill that settles makes room for the next
  useEffect(() => {
    if (!deviceId || !sessionId || !isConfirmed || isSyncing) return
    if (findRemoteHistoryView(deviceId, sessionId)?.getSnapshot().ready) return
    visit.current ??= newVisit(connectionEpoch)
    const seen = visit.current
    // A new connection forgets only the failed gaps; those found contiguous or already backfilled
    // stay settled.
    if (seen.connectionEpoch !== connectionEpoch) {
      seen.connectionEpoch = connectionEpoch
      seen.failed.clear()
    }
    const known = new Set([...seen.contiguous, ...seen.backfilled, ...seen.failed])
    // This limit counts only backfilled gaps. The next one also counts contiguous and failed gaps,
    // so that repeated failures on one connection come to an end too.
    if (seen.backfilled.size >= HISTORY_BACKFILL_MAX_GAPS_PER_VISIT) return
    if (known.size >= HISTORY_GAP_MAX_CONSIDERED_PER_VISIT) return
    const gap = findHistoryWindowGap(store.getMessages(sessionId), known)
    const authority = store.captureSessionMessageAuthority(sessionId)
    if (!gap || !store.isSessionMessageAuthorityCurrent(authority)) return

    run.current += 1
    const mine = run.current
    const isCurrent = () => run.current === mine && store.isSessionMessageAuthorityCurrent(authority)
    void fillGap(gap, { sessionId, transport, authority, isCurrent }).then((outcome) => {
      if (!isCurrent() || visit.current !== seen || seen.connectionEpoch !== connectionEpoch) return
      // A cancelled gap goes into none of the sets, so a later run can find it again.
      if (outcome === 'cancelled') return
      // 'contiguous' and 'failed' are names of sets as well as outcomes. Whatever else comes back
      // counts as backfilled and towards that limit.
      const list = outcome === 'contiguous' || outcome === 'failed' ? outcome : 'backfilled'
      seen[list].add(historyWindowGapKey(gap))
      setSettled((count) => count + 1)
    })
    return () => {
      run.current += 1
    }
  }, [deviceId, sessionId, connectionEpoch, isConfirmed, isSyncing, transport, settled])
}

interface Filling {
  sessionId: string
  transport: MobileTamberTransport
  authority: MessageAuthority
  isCurrent: () => boolean
}

function fillGap(gap: HistoryWindowGap, { sessionId, transport, authority, isCurrent }: Filling) {
  const sizes = createPageSizes()
  return backfillHistoryWindowGap(gap, {
    // The requested limit is only compared and not sent as such. A probe allows a single size, so
    // it is never asked for with another; other reads take their size from `sizes`, which lasts
    // for the whole backfill.
    async listPage(before, limit) {
      const page = await listMessagesWithPayloadRetry(
        (size) => transport.listMessages(sessionId, { limit: size, before }),
        limit === HISTORY_GAP_PROBE_LIMIT ? { limits: [HISTORY_GAP_PROBE_LIMIT] } : sizes,
      )
      return page.messages
    },
    merge: (rows) => {
      // An empty page causes no store write.
      if (rows.length > 0) store.mergeMessages(sessionId, rows, { authority })
    },
    // Also stops when the message at the newer edge of the gap has left the store, since the
    // fetched rows would then have nothing to join.
    isCancelled: () => !isCurrent() || !store.getMessages(sessionId).some(({ id }) => id === gap.newerId),
  })
}
