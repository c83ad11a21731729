/*
 * Supplies the lists of bots that can be added to a group, one from the chat service and one from
 * a single computer. Each hook stores its result with a key, the account owner or the scope, and
 * compares that key while rendering, so rows found for an earlier account, computer or query are
 * not returned. Each run of an effect has its own flag, raised by the cleanup, that silences
 * answers arriving too late.
 */
import { useEffect, useState } from 'react'
import type { ChatActor } from 'tamber-shared/chat-records'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import {
  normalizeRemoteCollectionItems,
  type RemoteCollectionRow,
  type RemoteResourceTarget,
  toRemoteCollectionRow,
} from '@/resources/remote-collection-rows'
import { listRemoteCollection } from '@/resources/remote-resource-client'
import { readRemoteResourceSnapshot } from '@/resources/remote-resource-snapshot'
import { BOT_GROUP_TEAMMATES_COLLECTION_ID } from '../bot-group-collection'
import { useChatClient } from '../client/use-chat-client'

interface Candidates<Row> {
  rows: readonly Row[]
  loading: boolean
  failed: boolean
}
const NONE = { rows: [], loading: false, failed: false }
const LOADING = { rows: [], loading: true, failed: false }
const SEARCH_DELAY_MS = 200

/** The bots that the chat service lets the user call into a group. */
export function useCloudGroupCandidates(active: boolean): Candidates<ChatActor> {
  const account = useChatClient()
  const isAsked = active && account.enabled
  const [found, setFound] = useState<{ owner: string; result: Candidates<ChatActor> }>()
  useEffect(() => {
    if (!isAsked) return
    let isOver = false
    const { owner, client, current } = account
    const show = (result: Candidates<ChatActor>) => {
      if (!isOver && current()) setFound({ owner, result })
    }
    show(LOADING)
    client.actors().then(
      (actors) => show({ ...NONE, rows: actors.filter(({ kind }) => kind === 'bot') }),
      () => show({ ...NONE, failed: true }),
    )
    return () => {
      isOver = true
    }
  }, [account, isAsked])
  if (!isAsked) return NONE
  return found?.owner === account.owner ? found.result : LOADING
}

const botsAmong = (rows: readonly RemoteCollectionRow[]) => rows.filter(({ item }) => item.ref.kind === 'bot')

/** The bots of one computer, from memory until it answers. It looks for `query` itself. */
export function useHostTeammates(
  host: RemoteResourceTarget | undefined,
  active: boolean,
  query = '',
): Candidates<RemoteCollectionRow> {
  const { user, accountGeneration } = useAuth()
  const { invoke, openLink } = useDeviceLinkOperations()
  const { language } = useTranslation()
  const userId = user?.id ?? ''
  const { deviceId = '', deviceName = '' } = host ?? {}
  const wanted = query.trim()
  // Names one question: sign-in, computer and trimmed text. JSON keeps the parts apart, so
  // computer "a" with query "bc" differs from computer "ab" with query "c".
  const scope = JSON.stringify([accountGeneration, deviceId, wanted])
  const [found, setFound] = useState<{ scope: string; result: Candidates<RemoteCollectionRow> }>()
  useEffect(() => {
    if (!deviceId || !active) return
    let isOver = false
    const target = { deviceId, deviceName }
    const show = (change: (known: Candidates<RemoteCollectionRow>) => Candidates<RemoteCollectionRow>) => {
      if (isOver) return
      // Builds on what is known under the same scope; after a switch it starts from the empty
      // loading state instead.
      setFound((before) => ({ scope, result: change(before?.scope === scope ? before.result : LOADING) }))
    }
    // A rerun within the same scope, as after a change of language, keeps its rows while it reads
    // again.
    show((known) => ({ ...known, loading: true, failed: false }))
    // Remembered rows are not matched against a query, so they serve only while there is none.
    if (!wanted)
      void readRemoteResourceSnapshot(userId).then(({ items }) => {
        const remembered = botsAmong(items[BOT_GROUP_TEAMMATES_COLLECTION_ID] ?? []).filter(
          (row) => row.host.deviceId === deviceId,
        )
        // Memory only fills a gap: an answer that came first has ended the loading, and stands
        // even if it is empty.
        show((known) => (known.loading && known.rows.length === 0 ? { ...known, rows: remembered } : known))
      })
    const read = async () => {
      await openLink(deviceId)
      const reply = await listRemoteCollection(invoke, target, BOT_GROUP_TEAMMATES_COLLECTION_ID, language, wanted)
      const items = normalizeRemoteCollectionItems(reply, BOT_GROUP_TEAMMATES_COLLECTION_ID)
      return botsAmong(items.map((item) => toRemoteCollectionRow(target, item)))
    }
    // Failure is reported only when there are no rows; otherwise the known ones stay and merely
    // stop loading.
    const begin = () =>
      void read().then(
        (rows) => show(() => ({ ...NONE, rows })),
        () => show((known) => ({ ...known, loading: false, failed: known.rows.length === 0 })),
      )
    // Each change of the text reruns the effect and clears this timer, so only a text that has
    // stood for 200 ms is looked for.
    const timer = setTimeout(begin, wanted ? SEARCH_DELAY_MS : 0)
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [deviceId, deviceName, active, wanted, scope, userId, language, invoke, openLink])
  // Covers the render before the effect has stored anything for the new scope.
  return found?.scope === scope ? found.result : deviceId && active ? LOADING : NONE
}
