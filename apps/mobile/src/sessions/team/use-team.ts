/*
 * Keeps the list of a lead's workers in step with its computer, and finds the lead of a given
 * worker. The list is asked for at the start, for another target, after a reconnection and when a
 * push names this lead. Requests are numbered, and only the newest may write its answer.
 * `dropWorker` changes the shown list ahead of the computer, until the next answer replaces it.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import {
  type BrumeCollaborationSettings,
  type BrumeTeamWorker,
  parseBrumeCollaborationSettings,
  parseBrumeTeamWorkers,
  readBrumeTeamLeadSessionId,
} from 'tamber-shared/team/team'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { subscribeRemoteBrumeWorkerChanged } from '@/device-link/provider/push-listeners'
import { sessionPendingWrites } from '../store/lists/session-meta-writes'
import { describeBrumeError } from './actions/team-errors'

export interface BrumeTeam {
  workers: readonly BrumeTeamWorker[]
  /** Null until the computer has told its limits. */
  settings: BrumeCollaborationSettings | null
  loading: boolean
  error: string | null
}
interface TeamOptions {
  tamber: MobileTamberTransport
  deviceId: string
  leadSessionId: string | null
  /** Another number for each period within reach. */
  connectionEpoch: number
}

const NO_TEAM: BrumeTeam = { workers: [], settings: null, loading: false, error: null }
const isWorkerArchivePending = ({ sessionId }: BrumeTeamWorker) =>
  sessionPendingWrites.pendingFields(sessionId).includes('status')

/** The workers of a lead, as its computer lists them. Whatever else happens meanwhile, that list has the last word. */
export function useBrumeTeam({ tamber, deviceId, leadSessionId, connectionEpoch }: TeamOptions) {
  const [team, setTeam] = useState(NO_TEAM)
  const requests = useRef(0)
  // A string, so that effects and callbacks compare the pair by value and not by the identity of a
  // new array.
  const target = JSON.stringify([deviceId, leadSessionId])
  const shownTarget = useRef(target)

  const refresh = useCallback(async (): Promise<void> => {
    // Counted even when there is no lead, so that an answer still on its way for the former lead
    // is ignored.
    requests.current += 1
    const mine = requests.current
    const isLatest = () => requests.current === mine
    if (!leadSessionId) return setTeam(NO_TEAM)
    setTeam((known) => ({ ...known, loading: true }))
    try {
      // The list is essential and its failure becomes the error. Failed settings only turn into
      // null, and the ones known before stay.
      const [workers, settings] = await Promise.all([
        tamber.brume.listWorkers(leadSessionId),
        tamber.brume.getCollaborationSettings().catch(() => null),
      ])
      if (!isLatest()) return
      setTeam((known) => ({
        workers: parseBrumeTeamWorkers(workers),
        settings: settings ? parseBrumeCollaborationSettings(settings) : known.settings,
        ...{ loading: false, error: null },
      }))
    } catch (error) {
      if (!isLatest()) return
      const text = describeBrumeError(error, 'session.collab.errors.loadFailed')
      setTeam((known) => ({ ...known, loading: false, error: text }))
    }
  }, [tamber, leadSessionId])

  useEffect(() => {
    // This effect stands before the one that refreshes, so the old team is cleared first and the
    // loading mark set after it survives. A mere reconnection keeps the target, and thus the shown
    // list.
    if (shownTarget.current !== target) setTeam(NO_TEAM)
    shownTarget.current = target
  }, [target])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these may have missed a change
  useEffect(() => {
    void refresh()
    return () => {
      // Makes the running request outdated, so its answer can't write after a change of target or
      // after the screen is gone.
      requests.current += 1
    }
  }, [refresh, target, connectionEpoch])
  useEffect(() => {
    if (!leadSessionId) return
    return subscribeRemoteBrumeWorkerChanged((source, leadId) => {
      if (source === deviceId && leadId === leadSessionId) void refresh()
    })
  }, [deviceId, leadSessionId, refresh])

  /** Takes the worker off the list at once; the returned function puts it back where it stood. */
  const dropWorker = useCallback(
    (worker: BrumeTeamWorker): (() => void) => {
      const has = (workers: readonly BrumeTeamWorker[]) =>
        workers.findIndex(({ workerId }) => workerId === worker.workerId)
      // Filled in by the state update below, and read by the returned function. Dropping B from A,
      // B, C sets it to 1, and putting B back inserts at min(1, 2) = 1. Had the list become empty
      // meanwhile, B would go in at min(1, 0) = 0.
      let place = -1
      setTeam((known) => {
        place = has(known.workers)
        return place < 0 ? known : { ...known, workers: known.workers.toSpliced(place, 1) }
      })
      return () => {
        // A late failure must not put a worker of the former team into the present one.
        if (shownTarget.current !== target) return
        setTeam((known) =>
          place < 0 || has(known.workers) >= 0
            ? known
            : { ...known, workers: known.workers.toSpliced(Math.min(place, known.workers.length), 0, worker) },
        )
      }
    },
    [target],
  )
  // A worker whose `status` write is still pending stays hidden, even when a fresh list from the
  // computer names it.
  const workers = team.workers.filter((worker) => !isWorkerArchivePending(worker))
  return { ...team, workers, refresh, dropWorker }
}

/** Whom the worker works for. */
export function useBrumeWorkerLeadSessionId(options: {
  tamber: MobileTamberTransport
  workerSessionId: string | null
  connectionEpoch: number
}): string | null {
  const { tamber, workerSessionId, connectionEpoch } = options
  // The answer is kept with the worker it was asked for, so that after a switch the former
  // worker's lead is not returned for the new one. A failed request leaves the last answer
  // standing.
  const [found, setFound] = useState<{ workerSessionId: string; leadSessionId: string | null } | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again after each reconnection
  useEffect(() => {
    if (!workerSessionId) return
    let isCurrent = true
    tamber.brume.getTeamByWorkerSession(workerSessionId).then(
      (answer) => {
        if (isCurrent) setFound({ workerSessionId, leadSessionId: readBrumeTeamLeadSessionId(answer) })
      },
      () => undefined,
    )
    return () => {
      isCurrent = false
    }
  }, [tamber, workerSessionId, connectionEpoch])
  return found && found.workerSessionId === workerSessionId ? found.leadSessionId : null
}
