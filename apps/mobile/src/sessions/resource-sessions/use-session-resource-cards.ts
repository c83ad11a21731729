/*
 * Keeps the cards shown beside a conversation up to date, runs their actions and works out whether
 * writing is blocked. Reads come through useDeviceReads: the first on a connection fetches the
 * list of collections, each then reads the cards and sets the next poll. Cards, the running action
 * and the collection list carry the key they belong to, so nothing passes from one conversation to
 * another. An action needs fresh cards, may ask the user, checks the offer again, and afterwards
 * marks the cards as no longer fresh until the next read.
 */
import { type Href, useRouter } from 'expo-router'
import { useEffect, useRef, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import type { RemoteSyncRun } from '@/device-link/remote-sync/sync-coordinator'
import { useTranslation } from '@/i18n/use-translation'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { showAlert } from '@/platform/device/alerts'
import type { RemoteResourceContent } from '@/resources/read-remote-resource'
import type { RemoteAction } from '@/resources/remote-actions'
import type { RemoteResourceLink } from '@/resources/remote-resource'
import { invokeRemoteResourceAction, type RemoteCollectionInfo } from '@/resources/remote-resource-client'
import { resolveRemoteText } from '@/resources/remote-text'
import { useDeviceReads } from '@/resources/use-device-reads'
import { showConfirm } from '@/ui/sheets/confirm'
import type { SessionPlace } from '../session-screen/session-place'
import { hasSessionControls, readCardCollections, readSessionCards, sessionResourceInputBlocked } from './session-cards'

const POLL_MS = 5_000
const AFTER_ACTION_MS = 150
/**
 * One shared array, so that its identity stays the same from render to render.
 */
const NO_CARDS: readonly RemoteResourceContent[] = []

interface Shown {
  binding: string
  cards: readonly RemoteResourceContent[]
  /** Nothing has happened since that could have changed them unseen. */
  isFresh: boolean
}

/** What the computer shows beside this conversation, and whether it keeps the user from writing. */
export function useSessionResourceCards(place: SessionPlace) {
  const { deviceId, sessionId } = place
  const { t, language } = useTranslation()
  const { accountGeneration } = useAuth()
  const link = useDeviceLink(deviceId)
  const router = useRouter()
  const isOwn = deviceId !== '' && sessionId !== '' && !isSharedTaskPeer(deviceId)
  // Empty for a shared task peer or a missing id. Language is part of the key because the
  // collections and cards are read in it.
  const binding = isOwn ? JSON.stringify([accountGeneration, deviceId, sessionId, language]) : ''
  const [state, setState] = useState<Shown>({ binding, cards: NO_CARDS, isFresh: false })
  // Carries its binding, so an action still running for another conversation does not count as
  // pending here.
  const [acting, setActing] = useState<{ binding: string; id: string } | null>(null)
  const pending = acting?.binding === binding ? acting.id : null
  // Kept for one connection and not rendered, hence a ref.
  const collections = useRef<{ connection: string; list: readonly RemoteCollectionInfo[] } | null>(null)
  const isOnline = link.status === 'online'
  const cards = state.binding === binding ? state.cards : NO_CARDS
  const isFresh = state.binding === binding && state.isFresh && isOnline
  // Callbacks that wait keep the values of the render they began in; this ref gives them the
  // current ones after the wait.
  const latest = useRef({ binding, cards, isFresh })
  useEffect(() => {
    latest.current = { binding, cards, isFresh }
  })

  // The cards stay visible and only lose their freshness. Returning the same object when nothing
  // changes spares a render.
  const expire = () => setState((shown) => (shown.isFresh ? { ...shown, isFresh: false } : shown))
  const readCards = async (run: RemoteSyncRun) => {
    // A new connection epoch changes this key, so the collection list is fetched again after a
    // reconnect but reused between polls.
    const connection = JSON.stringify([binding, link.connectionEpoch])
    if (collections.current?.connection !== connection)
      collections.current = { connection, list: await readCardCollections(link, place, language) }
    const { list } = collections.current
    // With no collections, this returns before another poll is set.
    if (list.length === 0 || run.isStale()) return
    const known = latest.current.cards
    const read = await readSessionCards(run, link, place, { sessionId, language }, list, known)
    // Checked a second time because the conversation may have changed while the cards were being
    // read.
    if (run.isStale()) return
    setState({ binding, cards: read.cards, isFresh: true })
    readAgain(POLL_MS)
  }
  const { readAgain } = useDeviceReads({
    ...{ deviceId, binding },
    // A change counts if its collection is in the list and it either names this session or names
    // no resources at all. Before the list has been read, none counts.
    concerns: ({ collectionId, resourceRefs }) =>
      collections.current?.list.some(({ id }) => id === collectionId) === true &&
      (!resourceRefs || resourceRefs.some(({ id }) => id === sessionId)),
    read: readCards,
    onPause: expire,
  })

  const labelOf = (text: unknown) => resolveRemoteText(text, language)
  // Without a confirmation the answer is true and no question is shown.
  const mayGoOn = async ({ label, tone, confirmation }: RemoteAction): Promise<boolean> =>
    !confirmation ||
    showConfirm({
      title: labelOf(confirmation.title),
      message: labelOf(confirmation.body),
      cancelLabel: t('session.common.cancel'),
      confirmLabel: labelOf(confirmation.confirmLabel) || labelOf(label),
      ...{ destructive: tone === 'destructive', cancelable: true },
    })
  /** The question was about this very action: another one takes another answer. */
  const isStillOffered = (card: RemoteResourceContent, action: RemoteAction): boolean => {
    const now = latest.current
    const same = now.cards.find(({ ref }) => ref.collectionId === card.ref.collectionId)
    const offered = same?.actions?.find(({ id, disabled }) => id === action.id && !disabled)
    // Compared by content, since each read may bring new objects. Two missing confirmations are
    // equal as well.
    const isSame = JSON.stringify(offered?.confirmation) === JSON.stringify(action.confirmation)
    return now.binding === binding && now.isFresh && offered !== undefined && isSame
  }
  const act = async (card: RemoteResourceContent, action: RemoteAction) => {
    // One action at a time, and only on cards that are known to be current.
    if (!isFresh || pending !== null || action.disabled) return
    setActing({ binding, id: action.id })
    try {
      // The offer is checked after the question, because the cards can change while the dialog is
      // open. A return here still runs the finally block, so a declined question also leads to a
      // new read.
      if (!(await mayGoOn(action)) || !isStillOffered(card, action)) return
      const { ref } = card
      const request = { collectionId: ref.collectionId, resourceRef: ref, actionId: action.id }
      await invokeRemoteResourceAction(link.invoke, place, request, language)
    } catch (error) {
      // A failure that arrives after the user has moved to another conversation is not shown
      // there.
      if (latest.current.binding === binding)
        showAlert({ title: t('session.screen.operationFailed'), message: humanizeRemoteError(error) })
    } finally {
      // Clears only its own entry, not that of an action started meanwhile under another binding.
      setActing((now) => (now?.binding === binding ? null : now))
      // Blocks further actions until the read below brings the cards up to date.
      expire()
      readAgain(AFTER_ACTION_MS)
    }
  }
  const openLink = ({ target }: RemoteResourceLink) => {
    // A target of another kind does nothing.
    if (target.kind === 'session')
      router.push({ pathname: '/sessions/[sessionId]', params: { deviceId, sessionId: target.sessionId } } as Href)
  }
  // Cards with controls also block while they are not fresh, for instance offline, since a control
  // may have changed unseen.
  const isBlocked = sessionResourceInputBlocked(cards) || pending !== null || (hasSessionControls(cards) && !isFresh)
  return { cards, isFresh, pending, act, openLink, isBlocked }
}
