/*
 * Turns a wish for one message into the client id to show, once that message can be had. A message
 * already among the items becomes the target at once. Otherwise an effect reads it from the
 * computer: with a ready history view it asks that view to locate the message, without one it
 * merges the rows around it into the store. Two refs remember which key was read for and which was
 * settled, and a captured authority keeps late answers out.
 */
import { useEffect, useRef, useState } from 'react'
import { isHistoryViewUnavailable } from '@/device-link/provider/calls/history-view-availability'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import { findMobileRenderItemKeyByClientId } from '../../conversation-view/list/item-client-ids'
import type { HistoryView } from '../../history-view/history-view-controller'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import type { SessionPlace } from '../session-place'
import type { SessionDetailSync } from './use-session-detail-sync'

const ROWS_AROUND = 60

/** One wish to see one message; the same message is looked for again only under another key. */
export interface FocusRequest {
  clientId?: string
  key?: string
}

interface Focusing {
  items: readonly MessageRenderItem[]
  view: HistoryView
  requestSync: SessionDetailSync['request']
  onError: (message: string | null) => void
}

/** Finds a message that a link or a search names, reading it from the computer if need be. Gives what to show. */
export function useMessageFocus({ deviceId, sessionId }: SessionPlace, wish: FocusRequest, focusing: Focusing) {
  const { clientId, key } = wish
  const { items, view, requestSync, onError } = focusing
  const { t } = useTranslation()
  const transport = useMobileTamberTransport(deviceId)
  const [target, setTarget] = useState<string | undefined>()
  const looked = useRef<string | null>(null)
  const applied = useRef<string | null>(null)
  // A boolean, so the effect below does not run again for each change of the items, just when the
  // message comes or goes.
  const isShown = clientId !== undefined && findMobileRenderItemKeyByClientId(items, clientId) !== undefined

  useEffect(() => {
    // An incomplete wish clears both marks too, so even the key used last counts as new when it
    // comes back.
    if (!clientId || !key || !deviceId || !sessionId) {
      setTarget(undefined)
      looked.current = null
      applied.current = null
      return
    }
    if (isShown) {
      if (applied.current === key) return
      applied.current = key
      setTarget(clientId)
      return
    }
    // Drops the target of an earlier wish, but keeps this message's own if it has merely left the
    // items.
    setTarget((shown) => (shown === clientId ? shown : undefined))
    if (looked.current === key) return
    looked.current = key
    let isCancelled = false
    const authority = store.captureSessionMessageAuthority(sessionId)
    // Opens the key for another read, unless its target was set. Without this, a read cut short by
    // a changed dependency would leave the key marked, and line of work would end there.
    const release = () => {
      if (looked.current === key && applied.current !== key) looked.current = null
    }
    const notFound = () => onError(t('session.screen.locateMessageNotFound'))

    const look = async () => {
      const isFolded = view.getSnapshot().ready
      // A ready view needs just the row's creation time to locate it, hence radius 0; those rows
      // are not merged into the store.
      const rows = await withTransientRemoteRetry(() =>
        transport.aroundMessagesByClientId(sessionId, clientId, { radius: isFolded ? 0 : ROWS_AROUND }),
      )
      if (isCancelled || !store.isSessionMessageAuthorityCurrent(authority)) return release()
      if (isFolded) {
        const row = rows.find((other) => other.clientId === clientId)
        // Once located, it is among the items and is shown from there.
        const located = row && (await view.locate(clientId, row.createdAt))
        if (!located && !isCancelled) notFound()
        return
      }
      store.mergeMessages(sessionId, rows, { authority })
      if (rows.length === 0) return notFound()
      // Set right after the merge, so the cleanup that follows once the message is shown keeps the
      // key marked as read.
      applied.current = key
      setTarget(clientId)
    }
    look().catch((error) => {
      if (isCancelled) return
      if (!store.isSessionMessageAuthorityCurrent(authority)) return release()
      if (!isHistoryViewUnavailable(error)) return onError(humanizeRemoteError(error))
      // Frees the key before the sync, so the effect's next run may look again. A failure of the
      // sync is swallowed here.
      release()
      return requestSync({ reason: 'manual', replaceMessages: true }).catch(() => undefined)
    })
    return () => {
      isCancelled = true
      release()
    }
  }, [clientId, key, deviceId, sessionId, isShown, view, transport, requestSync, onError, t])
  return target
}
