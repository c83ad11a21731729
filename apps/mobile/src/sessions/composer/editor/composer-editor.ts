import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { createDeferred, type Deferred } from '@/lib/deferred'
import {
  type ComposerDocument,
  type ComposerNode,
  composerDocumentProjectedText,
  composerDocumentsEqual,
  emptyComposerDocument,
  normalizeComposerDocument,
  parseStoredComposerDocument,
} from '../document/composer-document'
import { hydrateComposerMessageReferenceBodies, type LoadReference } from '../document/document-editing'
import {
  type CaretPosition,
  type ComposerSelection,
  composerCaretPosition,
  composerSelectionOffset,
} from '../document/document-selection'
import { composerNodesForBoundedPlainTextPaste } from '../document/pasted-text'
import {
  type ComposerWebMessage,
  type EditorCall,
  type EditorConfig,
  type ListKey,
  parseComposerWebMessage,
} from './editor-messages'

const SNAPSHOT_TIMEOUT_MS = 3_000

/** What a screen does with the text field. Whatever text it puts there, what the user has typed meanwhile stays. */
export interface ComposerEditorHandle {
  /** The text as it stands in the page this moment; fails when the page can't say. */
  flushDocument(isCurrent?: () => boolean): Promise<ComposerDocument>
  /** The end of the text, unless the selection is known for exactly this text. */
  getSelection(draft: string): ComposerSelection
  rememberSelection(draft: string, selection: ComposerSelection): void
  applyDocumentAndSetSelection(document: ComposerDocument, offset: number): void
  applyDocumentAndFocusSelection(document: ComposerDocument, offset: number): void
  applyDocumentAndSetSelectionToEnd(document: ComposerDocument): void
  /** Empties the field of what `flushDocument` gave. */
  clearFlushed(): void
  /** The same text a step further: the user can take the step back. */
  applyEdit(document: ComposerDocument): void
  /** Another piece of what the user says, with the caret at `offset`. Can be taken back; the keyboard stays as it is. */
  applyDictation(document: ComposerDocument, offset: number): void
  insertNode(node: ComposerNode): void
  /** Gives some keys to a list that finishes what is being written; null when it closes. */
  leadList(onKey: ((key: ListKey) => void) | null): void
  focus(): void
  blur(): void
}

type OwnMessage = Extract<
  ComposerWebMessage,
  { type: 'ready' | 'snapshot' | 'change' | 'selection' | 'paste-text-request' | 'list-key' }
>
type PassedOn = Exclude<ComposerWebMessage, OwnMessage>

export interface ComposerEditorOptions {
  document: ComposerDocument
  config: EditorConfig
  post(call: EditorCall): void
  onChangeDocument(document: ComposerDocument): void
  /** Everything that is not about the text itself. */
  onMessage(message: PassedOn): void
  onReady?(): void
  readClipboard(): Promise<string>
  loadReference: LoadReference
  clock?: Clock
}

interface PendingSnapshot extends Deferred<ComposerDocument> {
  requestId: number
  documentId: number
  isCurrent: () => boolean
  timer: Timer
}

/** The app's end of the page that the user writes in. What is asked of the page before it has loaded waits for it. */
export function createComposerEditor(options: ComposerEditorOptions) {
  const { post, clock = systemClock } = options
  let { config } = options
  let isReady = false
  let current = { document: options.document, draft: composerDocumentProjectedText(options.document), id: 0 }
  let selection: { draft: string; selection: ComposerSelection } | null = null
  let waiting: { focus: boolean; caret: CaretPosition | null } = { focus: false, caret: null }
  let waitingNodes: ComposerNode[] = []
  let snapshots = 0
  let snapshot: PendingSnapshot | null = null
  let flushed = options.document
  let onListKey: ((key: ListKey) => void) | null = null
  let isSubmitting = false

  function endSnapshot(document: ComposerDocument | null): void {
    const ended = snapshot
    snapshot = null
    clock.clearTimeout(ended?.timer)
    if (document) ended?.resolve(document)
    else ended?.reject(new CodedError('COMPOSER_SNAPSHOT_UNAVAILABLE'))
  }

  function apply(
    document: ComposerDocument,
    focus: boolean,
    caret: CaretPosition | null,
    { isEdit, known = current.document }: { isEdit?: boolean; known?: ComposerDocument } = {},
  ): void {
    current = { document, draft: composerDocumentProjectedText(document), id: current.id + 1 }
    selection = null
    if (isReady) postDocument(known, { focus, caret, isEdit })
    // The field that somebody has asked for is still wanted when the stored draft arrives.
    else waiting = { focus: focus || waiting.focus, caret }
  }

  /** Both texts in one form: the page compares them. */
  function postDocument(
    known: ComposerDocument,
    how: { focus: boolean; caret: CaretPosition | null; isEdit?: boolean },
  ): void {
    const { nodes } = normalizeComposerDocument(current.document)
    post({ call: 'apply', nodes, known: normalizeComposerDocument(known).nodes, documentId: current.id, ...how })
  }

  function begin(): void {
    endSnapshot(null)
    isReady = true
    options.onReady?.()
    post({ call: 'setConfig', config })
    // The page can be written in from its first moment on, and this comes later.
    postDocument(emptyComposerDocument(), waiting)
    if (onListKey) post({ call: 'leadList', isOpen: true })
    for (const node of waitingNodes) post({ call: 'insertNode', node })
    waiting = { focus: false, caret: null }
    waitingNodes = []
  }

  /** Null for a text of another document, or one that can't be read. */
  function takeDocument(value: unknown, documentId: number): ComposerDocument | null {
    const document = documentId === current.id ? parseStoredComposerDocument(value) : null
    if (!document) return null
    if (selection?.selection.atomRange) selection = null
    current = { document, draft: composerDocumentProjectedText(document), id: current.id }
    options.onChangeDocument(document)
    return document
  }

  function receive(message: OwnMessage): void {
    switch (message.type) {
      case 'ready':
        begin()
        return
      case 'change':
        takeDocument(message.document, message.documentId)
        return
      case 'snapshot': {
        if (message.requestId !== snapshot?.requestId) return
        const { documentId, isCurrent } = snapshot
        const isAnswer = isCurrent() && !message.pendingPaste && message.documentId === documentId
        const document = isAnswer ? takeDocument(message.document, documentId) : null
        if (document) flushed = document
        endSnapshot(document)
        return
      }
      case 'selection': {
        const { before, through, documentId } = message
        const { document, draft, id } = current
        const start = composerSelectionOffset(document, before)
        const end = composerSelectionOffset(document, through)
        if (documentId !== id || start === null || end === null || start > end || end > draft.length) return
        const atomRange = { start: before.atomCount, end: through.atomCount }
        selection = { draft, selection: { start, end, atomRange } }
        return
      }
      case 'paste-text-request':
        void insertPaste(message.requestId, message.text)
        return
      case 'list-key':
        onListKey?.(message.key)
    }
  }

  async function insertPaste(requestId: string, given: string | undefined): Promise<void> {
    const text = given ?? (await options.readClipboard().catch(() => ''))
    const pasted = { version: 1, nodes: composerNodesForBoundedPlainTextPaste(text) ?? [] } as const
    const { nodes } = await hydrateComposerMessageReferenceBodies(pasted, options.loadReference)
    post({ call: 'insertPaste', requestId, nodes })
  }

  const handle: ComposerEditorHandle = {
    flushDocument(isCurrent = () => true) {
      if (!isReady) return Promise.reject(new CodedError('COMPOSER_SNAPSHOT_UNAVAILABLE'))
      endSnapshot(null)
      const requestId = ++snapshots
      const timer = clock.setTimeout(() => endSnapshot(null), SNAPSHOT_TIMEOUT_MS)
      snapshot = { ...createDeferred<ComposerDocument>(), requestId, documentId: current.id, isCurrent, timer }
      post({ call: 'snapshot', requestId, atSubmit: isSubmitting })
      return snapshot.promise
    },
    getSelection: (draft) =>
      selection?.draft === draft ? selection.selection : { start: draft.length, end: draft.length },
    rememberSelection(draft, remembered) {
      selection = { draft, selection: remembered }
    },
    applyDocumentAndSetSelection: (document, offset) => apply(document, false, composerCaretPosition(document, offset)),
    applyDocumentAndFocusSelection: (document, offset) =>
      apply(document, true, composerCaretPosition(document, offset)),
    applyDocumentAndSetSelectionToEnd: (document) => apply(document, true, null),
    applyEdit: (document) => apply(document, true, null, { isEdit: true }),
    applyDictation: (document, offset) =>
      apply(document, false, composerCaretPosition(document, offset), { isEdit: true }),
    clearFlushed: () => apply(emptyComposerDocument(), false, null, { known: flushed }),
    insertNode(given) {
      const [node] = normalizeComposerDocument({ version: 1, nodes: [given] }).nodes
      if (!node) return
      if (isReady) post({ call: 'insertNode', node })
      else waitingNodes.push(node)
    },
    leadList(onKey) {
      const isChanged = (onKey === null) !== (onListKey === null)
      onListKey = onKey
      if (isReady && isChanged) post({ call: 'leadList', isOpen: onKey !== null })
    },
    focus() {
      if (isReady) post({ call: 'focus' })
      else waiting.focus = true
    },
    blur() {
      if (isReady) post({ call: 'blur' })
      else waiting.focus = false
    },
  }
  return {
    ...handle,
    isReady: () => isReady,
    /** Text from the page that belongs to nobody else. */
    take(text: string): void {
      const message = parseComposerWebMessage(text)
      if (!message) return
      if (isOwn(message)) {
        receive(message)
        return
      }
      isSubmitting = message.type === 'submit'
      options.onMessage(message)
      isSubmitting = false
    },
    /** While nobody saw the field, its text may have become another one. */
    follow(document: ComposerDocument): void {
      if (!composerDocumentsEqual(document, current.document)) apply(document, false, null)
    },
    configure(next: EditorConfig): void {
      config = next
      if (isReady) post({ call: 'setConfig', config })
    },
    /** The page is gone; another one will say that it is ready. */
    invalidate(): void {
      isReady = false
      endSnapshot(null)
    },
  }
}

const OWN: readonly string[] = ['ready', 'snapshot', 'change', 'selection', 'paste-text-request', 'list-key']
const isOwn = (message: ComposerWebMessage): message is OwnMessage => OWN.includes(message.type)
