/*
 * Builds the draft functions on the platform's key-value store when the module is first loaded, so
 * that its importers share the same set of drafts.
 */
import { keyValueStore } from '@/platform/key-value-store'
import { createComposerDrafts } from './composer-drafts'

export const {
  unsentDrafts,
  saveComposerDraft,
  saveComposerDocumentDraft,
  readComposerDraftSync,
  readComposerDocumentDraftSync,
  readComposerDraft,
  readComposerDocumentDraft,
  consumeComposerDraft,
  clearComposerDraft,
  clearComposerDrafts,
  flushComposerDraftWrites,
  reconcileCommittedComposerDraft,
  appendQuote,
  getQuotes,
  readQuotes,
  clearQuotes,
} = createComposerDrafts(keyValueStore)
