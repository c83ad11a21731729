/*
 * Joins one conversation's draft behind another's, stores the result both as a document and as
 * plain text, and only then clears the source.
 */
import { composerDocumentHasContent, composerDocumentProjectedText } from '../document/composer-document'
import { joinComposerDocuments } from '../document/document-editing'
import {
  clearComposerDraft,
  readComposerDocumentDraft,
  readComposerDocumentDraftSync,
  saveComposerDocumentDraft,
  saveComposerDraft,
} from './mobile-composer-drafts'

/** What is being written in one conversation goes on in another, behind what is written there. */
export async function moveComposerDraft(from: string, to: string): Promise<void> {
  const there = await readComposerDocumentDraft(to)
  // Read after the wait, so that what is saved while the target loads moves along too.
  const written = readComposerDocumentDraftSync(from)
  if (!written || !composerDocumentHasContent(written)) return
  const document = there ? joinComposerDocuments(there, written) : written
  saveComposerDocumentDraft(to, document)
  saveComposerDraft(to, composerDocumentProjectedText(document))
  clearComposerDraft(from)
}
