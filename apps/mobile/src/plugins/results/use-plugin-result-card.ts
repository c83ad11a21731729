import { useEffect, useReducer, useRef, useState } from 'react'
import { SESSIONS_TOPIC } from 'tamber-shared/event-topics'
import { useAuth } from '@/auth/auth-context'
import { subscribeMobileAuthOwner } from '@/auth/auth-owner'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { startFocusedTopicSubscription } from '@/device-link/remote-sync/focused-topic'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord } from '@/lib/read-record'
import { appState } from '@/platform/device/app-state'
import { getRemoteResource } from '@/resources/read-remote-resource'
import { useMessageHistoryActive } from '@/ui/panes/recent-message-histories'
import { CARD_ACTIONS, readFollowedCard } from './followed-card'
import { type PluginResource, PluginResourceReader } from './plugin-resource-reader'

const COLLECTION = 'plugin-results'
const KIND = 'card'
/** One that passes by in a fling is not read. */
const STANDS_AFTER_MS = 200
const MAX_SEEN = 200
/** What cards showed last: one that comes back is as tall as before, and changes only if it did. */
const seen = new Map<string, PluginResource>()
subscribeMobileAuthOwner(() => seen.clear())
function remember(binding: string, resource: PluginResource): PluginResource {
  seen.delete(binding)
  seen.set(binding, resource)
  const [oldest] = seen.keys()
  if (seen.size > MAX_SEEN && oldest !== undefined) seen.delete(oldest)
  return resource
}
const PRIMITIVES = [CARD_ACTIONS, 'plugin-card-forms', 'plugin-card-rich', 'plugin-card-session-links']

/**
 * What a plugin answered to a tool call of a task; read from the computer and kept true while it is on screen. With
 * `follow`, a mail that was written anew is shown in the place of the old one.
 */
export function usePluginResultCard(deviceId: string, sessionId: string, callId: string, follow = false) {
  const { accountGeneration } = useAuth()
  const { language } = useTranslation()
  const link = useDeviceLink(deviceId)
  const { status, connectionEpoch, subscribe, unsubscribe, onRemoteResourceChanged } = link
  const invoke = useRef(link.invoke)
  invoke.current = link.invoke
  // Messages are drawn above their screen, where its focus does not reach.
  const focused = useMessageHistoryActive()
  const [attempt, retry] = useReducer((count: number) => count + 1, 0)
  const id = JSON.stringify([sessionId, callId])
  const binding = JSON.stringify([accountGeneration, deviceId, id, follow])
  const [kept, setKept] = useState<{ binding: string; resource: PluginResource } | null>(null)
  const isOnline = deviceId !== '' && status === 'online'

  // biome-ignore lint/correctness/useExhaustiveDependencies: another connection or attempt reads anew
  useEffect(() => {
    if (!isOnline || !focused) return
    const target = { deviceId, deviceName: deviceId }
    const readCard = async (wanted: string) => {
      const ref = { collectionId: COLLECTION, kind: KIND, id: JSON.stringify([sessionId, wanted]) }
      return (await getRemoteResource(invoke.current, target, ref, language, PRIMITIVES)).blocks ?? []
    }
    let shownId = id
    const reader = new PluginResourceReader({
      async read() {
        const card = follow ? await readFollowedCard(callId, readCard) : { callId, blocks: await readCard(callId) }
        shownId = JSON.stringify([sessionId, card.callId])
        return card
      },
      isForeground: () => appState.get() === 'active',
      show: (next) => setKept({ binding, resource: remember(binding, next(seen.get(binding) ?? null)) }),
    })
    const owner = `${COLLECTION}:${id}`
    const begin = () => [
      appState.subscribe(() => void reader.load()),
      onRemoteResourceChanged((changedDevice, { collectionId, resourceRefs }) => {
        if (changedDevice !== deviceId || collectionId !== COLLECTION) return
        const isOwn = resourceRefs?.some((changed) => changed.kind === KIND && [id, shownId].includes(changed.id))
        if (isOwn || !resourceRefs?.length) reader.noteChange()
      }),
      startFocusedTopicSubscription({ deviceId, owner, subscribe, topic: SESSIONS_TOPIC, unsubscribe }),
    ]
    let stops: (() => void)[] = []
    const timer = setTimeout(() => {
      stops = begin()
      void reader.load()
    }, STANDS_AFTER_MS)
    return () => {
      clearTimeout(timer)
      reader.end()
      for (const stop of stops) stop()
    }
  }, [isOnline, focused, binding, connectionEpoch, attempt, language, onRemoteResourceChanged, subscribe, unsubscribe])

  const resource = kept?.binding === binding ? kept.resource : (seen.get(binding) ?? null)
  const blocks = resource?.blocks
  /** Another card has taken the place of this one. */
  const hidden = blocks?.some(
    ({ primitive, data }) =>
      primitive === CARD_ACTIONS &&
      (typeof data?.supersededBy === 'string' || typeof asRecord(data?.mail)?.supersededBy === 'string'),
  )
  return {
    callId: resource?.callId,
    blocks,
    error: !isOnline || resource?.error === true,
    hidden: hidden === true,
    retry,
  }
}
