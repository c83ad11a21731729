/*
 * Asks a reader what fills a session's context and gives back the last answer, a loading flag and
 * a way to ask again. Each reading is stored with the scope and reader it was made for, so the
 * figures of another scope are not shown after a switch. A reading starts while enabled, whenever
 * scope, reader or onError changes, and on refresh.
 */
import { useEffect, useReducer, useState } from 'react'
import { agentKindForSession } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { readText } from '@/lib/read-record'
import type { RemoteSession } from '../../store/remote-session'
import { permissionModeOrAsk } from '../settings/permission-mode'
import { sessionMenuUsageScope } from './usage-scope'

type ContextReader = Pick<MobileTamberTransport, 'getContextUsage'>

/** As the agent would be started to answer. */
export const buildContextUsageCreateOpts = (session: RemoteSession) => ({
  agentKind: agentKindForSession(session.agentKind),
  workingDir: readText(session.workingDir) ?? '',
  model: readText(session.model) ?? '',
  effort: readText(session.effort) ?? '',
  permissionMode: permissionModeOrAsk(session.permissionMode),
  fastMode: (session.fastMode ?? false) as FastMode,
})

interface Reading {
  scope: string
  reader: ContextReader
  usage: unknown
  loading: boolean
}

/** What fills the agent's memory. */
export function useSessionMenuContextUsage(
  session: RemoteSession,
  reader: ContextReader,
  enabled: boolean,
  onError: (message: string | null) => void,
) {
  const scope = sessionMenuUsageScope(session)
  const [stored, setStored] = useState<Reading | null>(null)
  const [round, refresh] = useReducer((count: number) => count + 1, 0)
  const isOwn = (reading: Reading | null) => reading?.scope === scope && reading.reader === reader
  // biome-ignore lint/correctness/useExhaustiveDependencies: the scope stands for the task, another round reads again
  useEffect(() => {
    if (!enabled) return
    let isCurrent = true
    // Usage is carried over only if it belongs to this scope and reader, so a refresh keeps the
    // last figure on show while it loads; after a switch it starts from null. Once the effect is
    // cleaned up this does nothing, so a late answer cannot overwrite a newer one.
    const settle = (change: Partial<Reading>) =>
      isCurrent &&
      setStored((known) => ({ usage: isOwn(known) ? known?.usage : null, loading: false, ...change, scope, reader }))
    settle({ loading: true })
    onError(null)
    reader.getContextUsage(session.id, buildContextUsageCreateOpts(session)).then(
      (usage) => settle({ usage }),
      (error) => {
        // A failed reading only ends the loading: usage already known for this scope stays, and
        // the error goes out on its own.
        settle({})
        if (isCurrent) onError(humanizeRemoteError(error))
      },
    )
    return () => {
      isCurrent = false
    }
  }, [enabled, scope, reader, round, onError])
  const own = isOwn(stored) ? stored : null
  // Until the effect has stored something for this scope, an enabled hook already counts as
  // loading, so an empty result is not taken for an answer.
  return { contextUsage: own?.usage ?? null, contextLoading: enabled && (own?.loading ?? true), refresh }
}
