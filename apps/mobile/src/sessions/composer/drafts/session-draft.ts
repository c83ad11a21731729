import { getMobileAuthOwner } from '@/auth/auth-owner'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { errorMessage } from '@/lib/coded-error'
import { createSerialQueue } from '@/lib/serial-queue'
import { reconcileMobileOutboxDrafts } from '../../outbox/records/mobile-outbox'
import {
  type ComposerDocument,
  composerDocumentHasContent,
  composerDocumentProjectedText,
  composerDocumentsEqual,
  emptyComposerDocument,
  textComposerDocument,
} from '../document/composer-document'
import { appendComposerNode, joinComposerDocuments } from '../document/document-editing'
import { migrateLegacyComposerDraft } from '../document/serialized-composer-message'
import type { ComposerEditorHandle } from '../editor/composer-editor'
import type { ChatQuote } from '../quotes/chat-quotes'
import { createComposerDraftSource } from './composer-draft-source'
import { type ComposerDraftHandoff, truncateQuoteText } from './composer-drafts'
import * as drafts from './mobile-composer-drafts'

const withQuotes = (document: ComposerDocument, quotes: readonly ChatQuote[]) =>
  quotes.reduce((joined, quote) => appendComposerNode(joined, { type: 'quote', quote }), document)

/** A lost owner or a stale ledger says so; a disk that can't be read leaves what is on the screen. */
const TOLD = ['COMPOSER_DRAFT_INVALID', 'OUTBOX_STALE_WRITE', 'OUTBOX_OWNER_CHANGED']

const inMemory = (sessionId: string) =>
  drafts.readComposerDocumentDraftSync(sessionId) ?? textComposerDocument(drafts.readComposerDraftSync(sessionId) ?? '')

/** Drafts that a send may still give something back to. */
const held = new Map<string, SessionDraft>()

/** The draft of a task for its screen: the one that is still at work, when the user left in the middle and came back. */
export const openSessionDraft = (sessionId: string): SessionDraft =>
  held.get(draftKey(sessionId)) ?? createSessionDraft(sessionId)
const draftKey = (sessionId: string) => `${getMobileAuthOwner().accountKey}/${sessionId}`

/** What stands in a task's composer, in its field and on disk. */
export function createSessionDraft(sessionId: string) {
  const key = draftKey(sessionId)
  const atFirst = inMemory(sessionId)
  const source = createComposerDraftSource(atFirst)
  /** The field registers itself here. */
  const field: { current: ComposerEditorHandle | null } = { current: null }
  const inTurn = createSerialQueue()
  /** The draft, while an older message stands in the field. */
  let aside: ComposerDocument | null = null
  let isHydrated = false
  let holds = 0

  const current = (): ComposerDocument => source.getSnapshot().document
  const own = (): ComposerDocument => aside ?? current()

  function save(): void {
    if (!isHydrated || holds > 0) return
    drafts.saveComposerDocumentDraft(sessionId, own())
    drafts.saveComposerDraft(sessionId, composerDocumentProjectedText(own()))
  }
  function show(document: ComposerDocument, { focus = false } = {}): void {
    take(document)
    if (focus) field.current?.applyDocumentAndSetSelectionToEnd(document)
    else field.current?.applyDocumentAndSetSelection(document, composerDocumentProjectedText(document).length)
  }
  function take(document: ComposerDocument): void {
    source.setDocument(document)
    if (!aside) save()
  }
  function change(document: ComposerDocument, options?: { focus?: boolean }): void {
    if (!aside) {
      show(document, options)
      return
    }
    aside = document
    save()
  }
  /** The draft, once the disk has said what it holds. */
  function merge(stored: ComposerDocument): ComposerDocument {
    const now = own()
    if (isHydrated) return holds > 0 ? now : stored
    if (composerDocumentsEqual(now, atFirst)) return stored
    return composerDocumentHasContent(atFirst) ? now : joinComposerDocuments(stored, now)
  }

  const draft = {
    source,
    field,
    show,
    current,
    /** What the user has typed into the field. */
    take,
    /** The message that the field gave has left; what the user has typed since is the new draft. */
    clearSent(): void {
      take(emptyComposerDocument())
      field.current?.clearFlushed()
    },
    /** What a list or a menu has written for the user, who can take it back. */
    edit(document: ComposerDocument): void {
      take(document)
      field.current?.applyEdit(document)
    },
    /** Puts a passage of the conversation behind what is being written. */
    quote(text: string): void {
      draft.edit(appendComposerNode(current(), { type: 'quote', quote: { text: truncateQuoteText(text) } }))
    },
    /** Puts a text in front of the draft. */
    putBack(document: ComposerDocument, options?: { focus?: boolean }): void {
      change(joinComposerDocuments(document, own()), options)
    },
    /** Puts a text behind the draft. */
    append(document: ComposerDocument): void {
      change(joinComposerDocuments(own(), document))
    },
    /** Gives the field to an older message; the draft stays what it is. */
    lend(document: ComposerDocument): void {
      aside ??= current()
      show(document, { focus: true })
    },
    /** The draft comes back into the field. */
    reclaim(): void {
      const document = aside
      if (!document) return
      aside = null
      show(document, { focus: true })
    },
    /**
     * Stores a text in front of the draft, held or not: should the app end now, it is found there. The result is what
     * the message's place in the outbox has to undo.
     */
    async secure(document: ComposerDocument): Promise<ComposerDraftHandoff> {
      const before = joinComposerDocuments(document, own())
      if (isHydrated) {
        drafts.saveComposerDocumentDraft(sessionId, before)
        drafts.saveComposerDraft(sessionId, composerDocumentProjectedText(before))
        await drafts.flushComposerDraftWrites(sessionId)
      }
      return { before, after: own() }
    },
    /**
     * Until the returned function is called, the stored draft stays as it is, and a screen that opens meanwhile gets
     * this one.
     */
    hold(): () => void {
      holds += 1
      held.set(key, draft)
      let isHeld = true
      return () => {
        if (!isHeld) return
        isHeld = false
        holds -= 1
        if (holds > 0) return
        held.delete(key)
        save()
      }
    },
    /** Brings in what the disk, the outbox and other screens have for this composer. Nothing is saved before that. */
    hydrate: (): Promise<string | null> =>
      inTurn(async () => {
        let failure: string | null = null
        try {
          await reconcileMobileOutboxDrafts(sessionId)
        } catch (error) {
          const message = errorMessage(error)
          if (TOLD.some((code) => message.includes(code))) failure = humanizeRemoteError(error)
        }
        const quotes = await drafts.hydrateQuotes(sessionId)
        await Promise.all([drafts.readComposerDraft(sessionId), drafts.readComposerDocumentDraft(sessionId)])
        const stored = inMemory(sessionId)
        const merged = merge(stored)
        const text = composerDocumentProjectedText(stored)
        const isTextAlone = merged === stored && drafts.readComposerDocumentDraftSync(sessionId) === null
        const next = isTextAlone
          ? migrateLegacyComposerDraft(
              text,
              quotes,
              drafts.resolveOrderedQuoteDraft(sessionId, text, quotes)?.encodedBody,
            )
          : withQuotes(merged, quotes)
        isHydrated = true
        if (composerDocumentsEqual(next, own())) save()
        else change(next)
        // Only once the draft that holds them is on disk.
        if (quotes.length > 0) {
          await drafts.flushComposerDraftWrites(sessionId)
          drafts.clearQuotes(sessionId)
        }
        return failure
      }),
    flush: () => drafts.flushComposerDraftWrites(sessionId),
  }
  return draft
}
export type SessionDraft = ReturnType<typeof createSessionDraft>
