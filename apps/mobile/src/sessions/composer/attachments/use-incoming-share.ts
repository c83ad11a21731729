import { useCallback, useEffect, useRef } from 'react'
import { MOBILE_MAX_ATTACHMENTS } from 'tamber-shared/attachments'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { i18n } from '@/i18n/i18n'
import { shareBatches, useIncomingShareBatch } from '@/incoming-shares/share-batches'
import { sharedFileUris } from '@/incoming-shares/shared-payloads'
import { type TakenShare, takenShares } from '@/incoming-shares/taken-shares'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { composerDocumentProjectedText, textComposerDocument } from '../document/composer-document'
import type { SessionDraft } from '../drafts/session-draft'
import { selectIncomingShareUploadCandidates } from './shared-file-candidates'
import type { ComposerAttachments } from './use-composer-attachments'

interface Options {
  /** The destinations that this composer stands for. */
  destinations: readonly string[]
  ready: boolean
  draft: Pick<SessionDraft, 'append' | 'current' | 'flush' | 'hydrate'>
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
  const isReady = ready && user !== null && getMobileAuthOwner().accountId === user.id
  const { count } = attachments

  useFocusEffect(
    useCallback(() => {
      if (isReady) void bringBack(latest.current)
      return undefined
    }, [isReady]),
  )
  useFocusEffect(
    useCallback(() => {
      if (!batch || !isMeant || !isReady) return undefined
      const { onError } = latest.current
      const files = sharedFileUris(batch.payloads)
      if (files.length > 0 && files.length + count > MOBILE_MAX_ATTACHMENTS)
        onError(i18n.t('composer.upload.maxAttachments', { count: MOBILE_MAX_ATTACHMENTS }))
      else
        takenShares.take(batch.id).then(
          (share) => {
            if (!share) return
            onError(null)
            putIn(share, latest.current)
          },
          () => onError(i18n.t('composer.upload.shareReceiveFailed')),
        )
      return undefined
    }, [batch, isMeant, isReady, count]),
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

/** What this composer had taken when the app ended. */
async function bringBack(composer: Options): Promise<void> {
  for (const share of await takenShares.reclaim(composer.destinations)) {
    await composer.draft.hydrate()
    // The app may have ended right after the draft was stored.
    const isThere = composerDocumentProjectedText(composer.draft.current()).includes(share.text)
    if (isThere) takenShares.noteTextStored(share.id)
    putIn(isThere ? { ...share, text: '' } : share, composer)
  }
}

function putIn(share: TakenShare, { draft, attachments, onError }: Options): void {
  if (share.text) void write(share, draft)
  const { candidates, rejected } = selectIncomingShareUploadCandidates(share)
  if (rejected.length > 0) onError(i18n.t('composer.upload.noFileRead'))
  for (const { index } of rejected) takenShares.forgetFile({ batchId: share.id, index })
  if (candidates.length > 0) attachments.addShared(candidates)
}

async function write({ id, text }: TakenShare, draft: Options['draft']): Promise<void> {
  // What was written here before stands in front.
  await draft.hydrate()
  draft.append(textComposerDocument(text))
  await draft.flush()
  takenShares.noteTextStored(id)
}
