import { useEffect, useRef } from 'react'
import type { ComposerAttachments } from '../../composer/attachments/use-composer-attachments'
import { composerDocumentHasContent, composerDocumentsEqual } from '../../composer/document/composer-document'
import type { SessionDraft } from '../../composer/drafts/session-draft'
import { mobileDurableOutbox } from '../../outbox/records/mobile-outbox'
import { type CreationRecord, claimCreationDraft } from '../creation/creation-records'
import {
  type DraftChoices,
  documentOfCreation,
  fillComposer,
  forgetCreationDraft,
  persistNewSessionDraftEdit,
} from '../creation/edit-draft'
import { dismissNewSessionCreation } from '../creation/session-creations'

interface Options {
  recovering: CreationRecord | null
  draft: SessionDraft
  attachments: ComposerAttachments
  /** Where and with what the task is to begin, as it stands now. */
  choices: DraftChoices
}

/** The words first: after that the outbox says that the composer has them. */
async function keepEdit(record: CreationRecord, draft: SessionDraft, choices: DraftChoices): Promise<void> {
  await draft.flush()
  await persistNewSessionDraftEdit(record, choices)
}

/**
 * Lets a text that could not become a task stand in the composer again, with its files. While it does, nobody else takes
 * it up; left as it is, it waits on.
 */
export function useRecoveredDraft({ recovering, draft, attachments, choices }: Options): void {
  const latest = useRef({ attachments, choices })
  latest.current = { attachments, choices }
  /** Whether its words came to stand here. Before that an empty composer says nothing, and has nothing to keep. */
  const shown = useRef(Promise.resolve(false))

  useEffect(() => {
    if (!recovering) return
    const release = claimCreationDraft(mobileDurableOutbox, recovering)
    // Its row in the list of tasks stood for this text.
    dismissNewSessionCreation(recovering.item.sessionId)
    const files = fillComposer(recovering, recovering.item.sessionId)
    let isOpen = true
    const show = async () => {
      await draft.hydrate()
      if (!isOpen) return false
      // Opened before, its words are the composer's.
      if (recovering.creation.edited) return true
      const document = documentOfCreation(recovering)
      // Behind it stands what was written in the task's own composer meanwhile.
      if (!composerDocumentsEqual(draft.current(), document)) draft.putBack(document, { focus: true })
      // What finds no room on the disk now is kept with the next change.
      await keepEdit(recovering, draft, latest.current.choices).catch(() => undefined)
      return true
    }
    shown.current = show()
    if (files.length > 0) void latest.current.attachments.addFiles(files)
    return () => {
      isOpen = false
      const { attachments: left, choices: last } = latest.current
      const isEmpty = left.count === 0 && !composerDocumentHasContent(draft.current())
      shown.current
        .then(async (isShown) => {
          if (!isShown) return
          if (!isEmpty) return keepEdit(recovering, draft, last)
          await draft.flush()
          await forgetCreationDraft(recovering)
        })
        .catch(() => undefined)
        .finally(release)
    }
  }, [recovering, draft])

  // Each choice is kept at once: the app may end at any moment.
  const present = JSON.stringify(choices)
  const kept = useRef(present)
  useEffect(() => {
    if (!recovering || kept.current === present) return
    kept.current = present
    shown.current
      .then((isShown) => (isShown ? keepEdit(recovering, draft, latest.current.choices) : undefined))
      .catch(() => undefined)
  }, [recovering, draft, present])
}
