/*
 * Fills the slash palette for one session, first from the cache and then from a fresh read over
 * the device link. The effect runs when the cache key changes or `wanted` flips, and an unwanted
 * palette is emptied. A read opens the link, asks for agent commands, skills and desktop commands
 * side by side, and merges them into one list. If a refresh fails while cached entries are on
 * show, they stay and the error is not shown.
 */
import { useEffect, useRef, useState } from 'react'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { OpenRecord, SlashCommand } from 'tamber-shared/records'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { filterMobileDesktopCommands } from './desktop-commands'
import { buildComposerPaletteCacheKey, readSlashCommandCache, writeSlashCommandCache } from './palette-cache'
import { mergeSlashCommands, readSlashCommands, type SlashCommandEntry } from './slash-commands'

export interface PalettePlace {
  deviceId: string
  sessionId: string
  agentKind: AgentKind
  workingDir: string
  transport: MobileTamberTransport
  openLink: (deviceId: string) => Promise<unknown>
}
export interface PaletteList<Entry> {
  entries: readonly Entry[]
  loading: boolean
  error: string | null
}
const EMPTY: PaletteList<SlashCommandEntry> = { entries: [], loading: false, error: null }

const NO_ANSWER: OpenRecord = { success: false }

/** What the session's agent and computer can be told by a command; read when "/" is written, not while writing on. */
export function useSlashCommands(place: PalettePlace | null, wanted: boolean): PaletteList<SlashCommandEntry> {
  const [list, setList] = useState(EMPTY)
  const latest = useRef(place)
  // Refreshed on each render so that the effect can use the newest transport and `openLink`
  // without depending on them; a new `place` object with the same key starts no second read.
  latest.current = place
  const key = place && buildComposerPaletteCacheKey(place.deviceId, place.agentKind, place.workingDir, place.sessionId)

  useEffect(() => {
    const at = latest.current
    if (!at || !key || !wanted) {
      setList(EMPTY)
      return
    }
    // Belongs to this run alone. The cleanup clears it, so a late answer for an earlier key
    // neither changes the list nor reaches the cache.
    let isCurrent = true
    const cached = readSlashCommandCache(key) as SlashCommandEntry[] | null
    setList({ entries: cached ?? [], loading: !cached, error: null })
    withTransientRemoteRetry(() => readSlashCommandLists(at)).then(
      ({ commands, error }) => {
        if (!isCurrent) return
        if (!error) writeSlashCommandCache(key, withoutDesktop(commands) as unknown as SlashCommand[])
        // With a cache, a partial answer is dropped whole: if skills fail but commands arrive, the
        // cached entries stay. Without one, the commands that did arrive are shown together with
        // the error.
        const isKept = error !== null && cached !== null
        setList({ entries: isKept ? cached : commands, loading: false, error: isKept ? null : error })
      },
      (failure) => {
        if (isCurrent)
          setList({ entries: cached ?? [], loading: false, error: cached ? null : humanizeRemoteError(failure) })
      },
    )
    return () => {
      isCurrent = false
    }
  }, [key, wanted])
  return list
}

export const withoutDesktop = (commands: readonly SlashCommandEntry[]) =>
  commands.filter(({ kind }) => kind !== 'desktop')

export async function readSlashCommandLists({
  deviceId,
  sessionId,
  agentKind,
  workingDir,
  transport,
  openLink,
}: PalettePlace) {
  // Part of the retried function, so each attempt opens the link before it asks.
  await openLink(deviceId)
  const [builtins, skills, desktop] = await Promise.all([
    transport.listAgentCommands(agentKind, { sessionId }),
    transport.listAgentSkills(agentKind, { ...(workingDir && { workingDir }), forceReload: false, sessionId }),
    transport.listDesktopCommands().catch(() => NO_ANSWER),
  ])
  const of = (answer: OpenRecord, member: string) => (answer.success ? readSlashCommands(answer[member]) : [])
  // Desktop commands are left out of this check: a computer that cannot list them costs the
  // palette those entries, not its error-free state.
  const failure = [builtins, skills].find(({ success }) => !success)
  return {
    commands: mergeSlashCommands(
      of(builtins, 'commands'),
      of(skills, 'skills'),
      filterMobileDesktopCommands(of(desktop, 'commands')),
    ),
    error: failure ? humanizeRemoteError(String(failure.error)) : null,
  }
}
