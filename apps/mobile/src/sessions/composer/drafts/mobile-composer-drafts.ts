/*
 * Binds the composer draft functions to the app's key-value store once, so that whoever imports
 * them from here shares the same drafts and quotes instead of making a separate set.
 */
import { keyValueStore } from '@/platform/storage/key-value-store'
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
  setQuotes,
  setOrderedQuoteDraft,
  resolveOrderedQuoteDraft,
  hydrateQuotes,
  subscribeQuotes,
  clearQuotes,
} = createComposerDrafts(keyValueStore)
