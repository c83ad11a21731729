/*
 * Appends a text to the saved draft of a session, taking the document form first and the plain
 * text otherwise, and saves both forms again.
 */
import {
  type ComposerDocument,
  composerDocumentProjectedText,
  textComposerDocument,
} from '../document/composer-document'
import { appendComposerNode } from '../document/document-editing'
import * as drafts from './mobile-composer-drafts'

/** For a task whose composer is not on the screen: what was written there stays, the text follows. */
export async function addTextToDraft(sessionId: string, text: string): Promise<void> {
  await Promise.all([drafts.readComposerDraft(sessionId), drafts.readComposerDocumentDraft(sessionId)])
  const before: ComposerDocument =
    drafts.readComposerDocumentDraftSync(sessionId) ??
    textComposerDocument(drafts.readComposerDraftSync(sessionId) ?? '')
  const written = composerDocumentProjectedText(before)
  // Adding the same text twice in a row changes nothing, and neither does an empty text, since
  // every string ends with it.
  if (written.endsWith(text)) return
  // A blank is put between only if something stands before the text and does not end in one.
  const next = appendComposerNode(before, { type: 'text', text: /(?:^|\s)$/.test(written) ? text : ` ${text}` })
  drafts.saveComposerDocumentDraft(sessionId, next)
  drafts.saveComposerDraft(sessionId, composerDocumentProjectedText(next))
}
