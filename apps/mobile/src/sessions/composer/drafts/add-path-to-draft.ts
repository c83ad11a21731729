/*
 * Adds a path mention or a quote to a composer document, either directly or in the saved draft of
 * a session. For a saved draft the document form is preferred and the plain text is used when
 * there is none; after the change both forms are saved.
 */
import {
  type ComposerDocument,
  composerDocumentProjectedText,
  textComposerDocument,
} from '../document/composer-document'
import { appendComposerNode, mentionComposerNode } from '../document/document-editing'
import { truncateQuoteText } from './composer-drafts'
import * as drafts from './mobile-composer-drafts'

interface NamedPath {
  type: 'file' | 'dir'
  relPath: string
  name?: string
}

/** Adds a path to a message, once. */
export function mentionPath(document: ComposerDocument, path: NamedPath): ComposerDocument {
  const mention = mentionComposerNode(path)
  // Two mentions are the same if their `raw` text is equal. The unchanged document is then
  // returned as the same object.
  const isThere = document.nodes.some((node) => 'raw' in node && 'raw' in mention && node.raw === mention.raw)
  if (isThere) return document
  const last = document.nodes.at(-1)
  // 'see' gets a blank before the mention, 'see ' and an empty document do not. After a piece that
  // is not text a blank is always added.
  const needsBlank = last !== undefined && !(last.type === 'text' && /\s$/.test(last.text))
  const apart = needsBlank ? appendComposerNode(document, { type: 'text', text: ' ' }) : document
  return appendComposerNode(appendComposerNode(apart, mention), { type: 'text', text: ' ' })
}

/** For a task whose composer is not on the screen: it finds the change when it comes back. */
async function changeDraft(sessionId: string, change: (document: ComposerDocument) => ComposerDocument): Promise<void> {
  // The results are not used here. The draft is taken synchronously afterwards, so no other change
  // can come between reading, changing and saving it.
  await Promise.all([drafts.readComposerDraft(sessionId), drafts.readComposerDocumentDraft(sessionId)])
  const document =
    drafts.readComposerDocumentDraftSync(sessionId) ??
    textComposerDocument(drafts.readComposerDraftSync(sessionId) ?? '')
  const next = change(document)
  drafts.saveComposerDocumentDraft(sessionId, next)
  drafts.saveComposerDraft(sessionId, composerDocumentProjectedText(next))
}

export const addPathToDraft = (sessionId: string, path: NamedPath): Promise<void> =>
  changeDraft(sessionId, (document) => mentionPath(document, path))

export const addQuoteToDraft = (sessionId: string, text: string): Promise<void> =>
  changeDraft(sessionId, (document) =>
    appendComposerNode(document, { type: 'quote', quote: { text: truncateQuoteText(text) } }),
  )
