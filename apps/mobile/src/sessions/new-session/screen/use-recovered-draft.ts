import { useEffect, useRef } from 'react'
import type { ComposerAttachments } from '../../composer/attachments/use-composer-attachments'
import { composerDocumentHasContent, composerDocumentsEqual } from '../../composer/document/composer-document'
import type { SessionDraft } from '../../composer/drafts/session-draft'
import { mobileDurableOutbox } from '../../outbox/records/mobile-outbox'
import { type CreationRecord, claimCreationDraft } from '../creation/creation-records'
import {
  documentOfCreation,
  fillComposer,
  forgetCreationDraft,
  persistNewSessionDraftEdit,
} from '../creation/edit-draft'
import type { NewSessionDraft } from '../draft/new-session-draft'
import type { WorktreePlan } from '../worktrees/worktree-rules'

interface Options {
  recovering: CreationRecord | null
  draft: SessionDraft
  attachments: ComposerAttachments
  settings: NewSessionDraft
  worktree: WorktreePlan | undefined
}

/**
 * Lets a text that could not become a task stand in the composer again, with its files. While it does, nobody else takes
 * it up; left as it is, it waits on.
 */
export function useRecoveredDraft({ recovering, draft, attachments, settings, worktree }: Options): void {
  const latest = useRef({ attachments, settings, worktree })
  latest.current = { attachments, settings, worktree }

  useEffect(() => {
    if (!recovering) return
    const release = claimCreationDraft(mobileDurableOutbox, recovering)
    const files = fillComposer(recovering, recovering.item.sessionId)
    let isOpen = true
    const show = async () => {
      await draft.hydrate()
      // Opened before, its words are the composer's.
      if (!isOpen || recovering.creation.edited) return
      const document = documentOfCreation(recovering)
      // Behind it stands what was written in the task's own composer meanwhile.
      if (!composerDocumentsEqual(draft.current(), document)) draft.putBack(document, { focus: true })
      await draft.flush()
      const { settings: draftNow, worktree: worktreeNow } = latest.current
      await persistNewSessionDraftEdit(recovering, { draft: draftNow, worktree: worktreeNow })
    }
    const shown = show()
    if (files.length > 0) void latest.current.attachments.addFiles(files)
    return () => {
      isOpen = false
      const { attachments: left, settings: draftNow, worktree: worktreeNow } = latest.current
      const isEmpty = left.count === 0 && !composerDocumentHasContent(draft.current())
      shown
        .then(async () => {
          await draft.flush()
          if (isEmpty) await forgetCreationDraft(recovering)
          else await persistNewSessionDraftEdit(recovering, { draft: draftNow, worktree: worktreeNow })
        })
        .catch(() => undefined)
        .finally(release)
    }
  }, [recovering, draft])

  // Each choice is kept at once: the app may end at any moment.
  const choices = JSON.stringify([settings, worktree])
  const kept = useRef(choices)
  useEffect(() => {
    if (!recovering || kept.current === choices) return
    kept.current = choices
    const { settings: draftNow, worktree: worktreeNow } = latest.current
    persistNewSessionDraftEdit(recovering, { draft: draftNow, worktree: worktreeNow }).catch(() => undefined)
  }, [recovering, choices])
}
