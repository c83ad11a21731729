import { useCallback, useEffect, useRef } from 'react'
import { MOBILE_MAX_ATTACHMENTS } from 'tamber-shared/attachments'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { i18n } from '@/i18n/i18n'
import { incomingShareText, shareBatches, useIncomingShareBatch } from '@/incoming-shares/share-batches'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { textComposerDocument } from '../document/composer-document'
import type { SessionDraft } from '../drafts/session-draft'
import type { ComposerAttachments } from './use-composer-attachments'

interface Options {
  /** The destinations that this composer stands for. */
  destinations: readonly string[]
  ready: boolean
  draft: Pick<SessionDraft, 'append' | 'hydrate'>
  attachments: Pick<ComposerAttachments, 'count' | 'addShared'>
  onError: (text: string | null) => void
}

/** Takes what another app has shared into the composer that the user chose for it: the words once, the files in order. */
export function useIncomingShareComposer(options: Options): void {
  const { destinations, ready, attachments } = options
  const { user } = useAuth()
  const batch = useIncomingShareBatch()
  const latest = useRef(options)
  latest.current = options
  const isMeant = batch?.destination !== undefined && destinations.includes(batch.destination)
  const isTheirs = user !== null && getMobileAuthOwner().accountId === user.id
  const { count } = attachments

  const take = useCallback(() => {
    if (!batch || !isMeant || !ready || !isTheirs) return
    const { draft, onError, attachments: tray } = latest.current
    const files = batch.payloads.filter(({ shareType }) => shareType !== 'text' && shareType !== 'url')
    if (files.length > 0 && files.length + count > MOBILE_MAX_ATTACHMENTS) {
      onError(i18n.t('composer.upload.maxAttachments', { count: MOBILE_MAX_ATTACHMENTS }))
      return
    }
    try {
      if (!shareBatches.consume(batch.id)) return
    } catch {
      onError(i18n.t('composer.upload.shareReceiveFailed'))
      return
    }
    onError(null)
    const text = incomingShareText(batch.payloads)
    // What was written here before stands in front.
    if (text) void draft.hydrate().then(() => draft.append(textComposerDocument(text)))
    tray.addShared(batch.id, files)
  }, [batch, isMeant, ready, isTheirs, count])
  useFocusEffect(
    useCallback(() => {
      take()
      return undefined
    }, [take]),
  )

  // Left without the share, as where there was no room: the user is asked again, or every later share would wait behind it.
  const waiting = useRef<string | null>(null)
  waiting.current = isMeant ? (batch?.id ?? null) : null
  useEffect(
    () => () => {
      if (waiting.current) shareBatches.choose(waiting.current, null)
    },
    [],
  )
}
