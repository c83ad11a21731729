/*
 * Runs inside the page and keeps the text as nodes drawn into one editable element. The elements
 * themselves hold the text: each edit reads it from them, works out new nodes, redraws and posts a
 * `change`. Plain typing is left to the browser and read afterwards, while line breaks, pastes and
 * the deletion of pieces go through `replaceSelection`. Calls from the app arrive in `answer`,
 * where `apply` puts another text in place and sets the `documentId` that later messages carry.
 * While a keyboard composes, history, selection messages and most key handling stand still.
 */
import type { HostPage } from '@/platform/views/embedded-page-types'
import type { ComposerNode } from '../../document/composer-document'
import type { CaretPosition, SelectionPrefix } from '../../document/document-selection'
import type { ComposerWebMessage, EditorCall, EditorConfig, ListKey } from '../editor-messages'
import { readEdges, watchBodyDrag } from './body-drag'
import { caretAt, cutNodes, joinNodes } from './cut-and-join'
import { EditHistory } from './edit-history'
import { drawNodes, keepTail, nodeOfPiece, pieceBeside, placeCaret, prefixOf, readNodes } from './editor-dom'
import { keepTyped } from './keep-typed'

declare global {
  interface Window {
    /**
     * Has to exist before this script runs, since its last lines set `onmessage` and post `ready`
     * at once.
     */
    hostPage: HostPage
  }
}

/**
 * The app's parser has the same limits for count, size and type, and drops a message that breaks
 * them. They are checked here first, so that a refused picture can still be reported as failed.
 */
const MAX_IMAGES = 20
const MAX_IMAGE = 40_000_000
const TAKEN_IMAGES = /^image\/(gif|hei[cf]|jpeg|png|webp)$/
const MAX_PASTE = 4_000_000
const root = document.getElementById('editor') as HTMLElement
const post = (message: ComposerWebMessage) => window.hostPage.post(JSON.stringify(message))

/**
 * Goes out with each change, selection and snapshot, so the app can tell which text is meant. Only
 * `apply` changes it.
 */
let documentId = 0
let history = new EditHistory({ nodes: [], caret: { textLength: 0, atomCount: 0 } })
let isComposing = false
/** A list above the field waits for its keys. */
let isListOpen = false
let pastes = 0
/**
 * Text pastes that the app has not answered yet. A snapshot mentions them, because its text may
 * still lack their words; pictures are not counted here.
 */
const pendingPastes = new Set<string>()
/** The text when it was last sent from the keyboard. The user may type on before the app asks for it. */
let submitted: readonly ComposerNode[] = []

// What stands there

const selectionEnds = (): [SelectionPrefix, SelectionPrefix] => {
  const selection = getSelection()
  const range = selection?.rangeCount && root.contains(selection.anchorNode) ? selection.getRangeAt(0) : null
  // With no selection in the field, both ends are the end of the text, so whatever is inserted
  // then is appended.
  if (!range) {
    const end = prefixOf(root, root, root.childNodes.length)
    return [end, end]
  }
  return [prefixOf(root, range.startContainer, range.startOffset), prefixOf(root, range.endContainer, range.endOffset)]
}

function showBlank(nodes: readonly ComposerNode[]): void {
  root.classList.toggle('blank', nodes.length === 0)
}

/**
 * Reads the text from the elements, so it must come after they have changed. The app hears of
 * half-composed words too; only the history leaves them out.
 */
function tellChange(isTyping: boolean): void {
  const nodes = readNodes(root)
  showBlank(nodes)
  // Half a word of a composing keyboard is no step to go back to.
  if (!isComposing) history.note({ nodes, caret: selectionEnds()[1] }, isTyping, performance.now())
  post({ type: 'change', documentId, document: { version: 1, nodes } })
}

/** Where the caret belongs once somebody comes to write: before that, placing it would bring up the keyboard. */
let placeLater: (() => void) | null = null

/**
 * Tells the app nothing; that is up to the caller. Each redraw also replaces a placement that
 * still waits, which would use the nodes of the former text.
 */
function redraw(nodes: readonly ComposerNode[], caret: CaretPosition | null): void {
  drawNodes(root, nodes)
  showBlank(nodes)
  const place = () => placeCaret(root, nodes, caret)
  const hasFocus = document.activeElement === root
  placeLater = hasFocus ? null : place
  if (hasFocus) place()
}

/** Puts nodes in the place of what is selected. */
function replaceSelection(inserted: readonly ComposerNode[]): void {
  // Read before the focus is given: the focus listener may place a waiting caret and so move the
  // selection.
  const [start, end] = selectionEnds()
  const written = readNodes(root)
  // With "bc" selected in "abcd", the ends are 1 and 3: "a" stays before, "d" stays after, and an
  // inserted "X" makes "aXd".
  const { nodes, caret } = joinNodes([...cutNodes(written, start).before, ...inserted], cutNodes(written, end).after)
  // Comes before the redraw, which places the caret at once only if the field has the focus.
  root.focus({ preventScroll: true })
  redraw(nodes, caret)
  showCaret()
  tellChange(false)
}

function showCaret(): void {
  const selection = getSelection()
  if (!selection?.rangeCount) return
  const caret = selection.getRangeAt(0).getClientRects()[0]
  // A caret may have no rectangle of its own, in an empty field for instance. The end of the text
  // is shown then.
  if (!caret) {
    document.body.scrollTop = document.body.scrollHeight
    return
  }
  // Scrolls no further than needed: a caret that ends at 220 in a window 200 high moves the text
  // by 20.
  if (caret.bottom > innerHeight) document.body.scrollTop += caret.bottom - innerHeight
  else if (caret.top < 0) document.body.scrollTop += caret.top
}

function travel(by: -1 | 1): void {
  const moment = history.step(by)
  if (!moment) return
  redraw(moment.nodes, caretAt(moment.nodes, moment.caret))
  showCaret()
  // Posted directly, because `tellChange` would note the step just taken as a new one.
  post({ type: 'change', documentId, document: { version: 1, nodes: moment.nodes } })
}

// What the user does

root.addEventListener('compositionstart', () => {
  isComposing = true
})
root.addEventListener('compositionend', () => {
  // Must come first, or `tellChange` would leave the finished word out of the history.
  isComposing = false
  keepTail(root)
  tellChange(false)
})
root.addEventListener('input', () => {
  // While a keyboard composes, the page's own elements stay as they are: it would lose its place in them.
  if (!isComposing) keepTail(root)
  tellChange(true)
})
root.addEventListener('beforeinput', (event) => {
  if (event.isComposing) return
  const replace = (nodes: readonly ComposerNode[]) => {
    event.preventDefault()
    replaceSelection(nodes)
  }
  switch (event.inputType) {
    case 'historyUndo':
    case 'historyRedo':
      // The browser's own undo knows nothing of the redraws, so the steps come from `history`.
      event.preventDefault()
      travel(event.inputType === 'historyUndo' ? -1 : 1)
      return
    case 'insertParagraph':
      if (isListOpen) {
        event.preventDefault()
        post({ type: 'list-key', key: 'choose' })
        // A choice ends the list. The app says so too, but the next Enter may come first.
        isListOpen = false
        return
      }
      // A line break is a plain character in the text; left alone, the browser would add elements
      // of its own.
      replace([{ type: 'text', text: '\n' }])
      return
    case 'insertLineBreak':
      replace([{ type: 'text', text: '\n' }])
      return
    case 'deleteContentBackward':
    case 'deleteWordBackward':
    case 'deleteContentForward':
    case 'deleteWordForward': {
      const piece = pieceBeside(root, event.inputType.endsWith('Backward') ? 'before' : 'after')
      // With no piece beside the caret, the browser deletes by itself and the `input` listener
      // tells of it.
      if (!piece) return
      event.preventDefault()
      // A piece goes whole, never letter by letter.
      const range = document.createRange()
      range.selectNode(piece)
      getSelection()?.removeAllRanges()
      getSelection()?.addRange(range)
      replaceSelection([])
      return
    }
    default:
      // Bold and the like have no place here.
      if (event.inputType.startsWith('format')) event.preventDefault()
  }
})
root.addEventListener('keydown', (event) => {
  const move = { ArrowUp: 'previous', ArrowDown: 'next' }[event.key] as ListKey | undefined
  if (isListOpen && move && !event.isComposing) {
    event.preventDefault()
    post({ type: 'list-key', key: move })
  }
  const isCommand = event.ctrlKey || event.metaKey
  if (!isCommand || event.isComposing) return
  const key = event.key.toLowerCase()
  if (key === 'enter') {
    event.preventDefault()
    // Kept before the app is told, so that a snapshot with `atSubmit` gives this text even if more
    // has been typed.
    submitted = readNodes(root)
    post({ type: 'submit' })
  } else if (key === 'z' || key === 'y') {
    event.preventDefault()
    // Z goes back; Y, or Z with Shift, goes forward.
    travel(key === 'y' || event.shiftKey ? 1 : -1)
  }
})

/**
 * Inserts nothing yet. The app answers with `insertPaste` and the same id, and the nodes go
 * wherever the selection is by then. Without a text, the request goes out with no `text` field.
 */
function takeText(text: string | undefined): void {
  if (text && text.length > MAX_PASTE) return
  pastes += 1
  const requestId = `paste-${documentId}-${pastes}`
  pendingPastes.add(requestId)
  post({ type: 'paste-text-request', requestId, ...(text !== undefined && { text }) })
}

async function takeImages(files: File[]): Promise<void> {
  pastes += 1
  const requestId = `images-${documentId}-${pastes}`
  // Of 25 pictures the first 20 are taken, with a count of 20 and indexes 0 to 19. Each index then
  // gets one message, a picture or a failure, and the files are read one after another.
  const taken = files.slice(0, MAX_IMAGES)
  post({ type: 'paste-images-start', requestId, count: taken.length })
  for (const [index, file] of taken.entries()) {
    const url = await new Promise<string | null>((resolve) => {
      const reader = new FileReader()
      reader.onload = () => resolve(String(reader.result))
      reader.onerror = () => resolve(null)
      reader.readAsDataURL(file)
    })
    // Of "data:image/png;base64,AAAA" this leaves "AAAA". After a failed read it is undefined, and
    // the picture is told as failed.
    const base64 = url?.slice(url.indexOf(',') + 1)
    // Told at once: a picture that never arrives would keep its place in the message.
    if (base64 && base64.length <= MAX_IMAGE && TAKEN_IMAGES.test(file.type))
      post({ type: 'paste-image', requestId, index, base64, mimeType: file.type, name: file.name.slice(0, 255) })
    else post({ type: 'paste-image-failed', requestId, index })
  }
}

function take(event: Event, data: DataTransfer | null): void {
  // Keeps the browser from inserting markup of its own. Pictures go before text when both are
  // there; other files are passed over.
  event.preventDefault()
  const images = [...(data?.files ?? [])].filter(({ type }) => type.startsWith('image/'))
  if (images.length > 0) void takeImages(images)
  else takeText(data?.getData('text/plain'))
}
root.addEventListener('paste', (event) => take(event, event.clipboardData))
root.addEventListener('drop', (event) => take(event, event.dataTransfer))
root.addEventListener('copy', (event) => copySelection(event))
root.addEventListener('cut', (event) => {
  // Has to come first: it reads the selected elements, which the next line takes away.
  copySelection(event)
  replaceSelection([])
})

/** All of it: after a cut, nothing else holds the text. */
function textOfPiece(node: ComposerNode): string {
  switch (node.type) {
    case 'text':
    case 'pasted-text':
      return node.text
    case 'mention':
      return node.raw
    case 'session-link':
      return node.href
    case 'quote':
      return node.quote.text
  }
}

/** What leaves the page is what the pieces stand for. */
function copySelection(event: ClipboardEvent): void {
  const range = getSelection()?.rangeCount ? getSelection()?.getRangeAt(0) : null
  // With nothing selected the event is left alone, so an empty text doesn't replace what the
  // clipboard holds.
  if (!range || range.collapsed) return
  event.preventDefault()
  const words: string[] = []
  for (const child of root.childNodes) {
    if (!range.intersectsNode(child)) continue
    if (child.nodeType === Node.TEXT_NODE) {
      const text = child.nodeValue ?? ''
      // The offsets count only in the text nodes where the selection starts or ends; those between
      // are taken whole. A piece that the selection touches is copied in full.
      const from = child === range.startContainer ? range.startOffset : 0
      const to = child === range.endContainer ? range.endOffset : text.length
      words.push(text.slice(from, to).replaceAll('\u200b', ''))
    } else if (child instanceof HTMLElement && child.classList.contains('piece')) {
      words.push(textOfPiece(nodeOfPiece(child)))
    }
  }
  event.clipboardData?.setData('text/plain', words.join(''))
}

root.addEventListener('focus', () => {
  // A finger that brings the focus chooses a place of its own after this.
  placeLater?.()
  placeLater = null
  post({ type: 'focus' })
})
root.addEventListener('blur', () => post({ type: 'blur' }))
document.body.addEventListener('click', (event) => {
  // The field is only as high as its text, so a tap on the empty space below it lands on the body.
  if (event.target === document.body) root.focus()
})
// In the app's own web view the app feels the finger itself.
if (parent !== window) watchBodyDrag(document.body, post)
document.addEventListener('selectionchange', () => {
  if (isComposing || document.activeElement !== root) return
  const [before, through] = selectionEnds()
  post({ type: 'selection', documentId, before, through })
})

// What the page tells of itself

const tellEdges = () => post({ type: 'scroll-edge', ...readEdges(document.body) })
document.body.addEventListener('scroll', tellEdges)
// Also fires when observing begins, which gives the app its first height. The edges are told again
// because a growing text can leave the bottom without any scrolling. A height of 47.2 is told as
// 48, so no fraction is cut off.
new ResizeObserver(() => {
  post({ type: 'height', height: Math.ceil(root.getBoundingClientRect().height) })
  tellEdges()
}).observe(root)

// What the app asks

function configure(config: EditorConfig): void {
  const { colors, disabled, fontFace, fontFamily, fontSize, label, lineHeight, placeholder } = config
  const style = document.documentElement.style
  for (const [name, value] of Object.entries(colors)) style.setProperty(`--${name}`, value)
  style.setProperty('--size', `${fontSize}px`)
  style.setProperty('--line', `${lineHeight}px`)
  style.setProperty('--family', fontFamily)
  root.dataset.placeholder = placeholder
  root.ariaLabel = label
  // Read before the next line overwrites it: only a field that has just been opened takes the
  // focus by itself.
  const wasClosed = root.contentEditable === 'false'
  root.contentEditable = disabled ? 'false' : 'true'
  // Somebody has tapped the field before it could take anything.
  if (wasClosed && !disabled && document.hasFocus()) root.focus()
  root.ariaDisabled = String(disabled)
  if (fontFace)
    void new FontFace('Inter', `url(${fontFace})`, { weight: '100 900' })
      .load()
      .then((face) => document.fonts.add(face))
}

function answer(call: EditorCall): void {
  switch (call.call) {
    case 'setConfig':
      configure(call.config)
      return
    case 'apply': {
      // Noted before the blur below, which would otherwise cost the user the focus.
      const hasFocus = document.activeElement === root
      // Else the keyboard would write the word it composes into the new text. The page tells that word as the old one's.
      if (isComposing) root.blur()
      documentId = call.documentId
      // What stands there is split at the caret, so that words typed since `known` can be kept on
      // their own side of it. If `keepTyped` finds none, the nodes and caret of the call are used
      // as they are.
      const shown = cutNodes(readNodes(root), selectionEnds()[1])
      const typed = keepTyped({ known: call.known, shown, given: call.nodes })
      const { nodes, caret } = typed ? joinNodes(typed.before, typed.after) : call
      if (call.focus || hasFocus) root.focus({ preventScroll: true })
      redraw(nodes, caret)
      const moment = { nodes, caret: prefixOf(root, root, root.childNodes.length) }
      // An edit becomes one more step to undo. Any other text starts a new history, so undo can't
      // bring back the text of a former document.
      if (call.isEdit) history.note(moment, false, performance.now())
      else history = new EditHistory(moment)
      if (call.focus) showCaret()
      // The app knows the nodes it sent; it needs to hear only of a text that differs from them.
      if (typed) post({ type: 'change', documentId, document: { version: 1, nodes } })
      return
    }
    case 'leadList':
      isListOpen = call.isOpen
      return
    case 'snapshot': {
      const pendingPaste = pendingPastes.size > 0
      const nodes = readNodes(root)
      const snapshot = { version: 1, nodes: call.atSubmit ? submitted : nodes }
      post({ type: 'snapshot', requestId: call.requestId, documentId, pendingPaste, document: snapshot })
      // The snapshot may be older than what now stands in the field, so the present text follows
      // it.
      if (call.atSubmit) post({ type: 'change', documentId, document: { version: 1, nodes } })
      return
    }
    case 'insertNode':
      replaceSelection([call.node, { type: 'text', text: ' ' }])
      return
    case 'insertPaste':
      // `delete` is true only for a paste that still waits, so a second or unknown answer inserts
      // nothing. An answer without nodes just ends the waiting.
      if (pendingPastes.delete(call.requestId) && call.nodes.length > 0) replaceSelection(call.nodes)
      return
    case 'focus':
      root.focus()
      return
    case 'blur':
      root.blur()
      return
    case 'ping':
      post({ type: 'pong', id: call.id })
  }
}

// The order matters: the field is set up and listening before `ready` invites the first calls.
configure(JSON.parse(document.getElementById('config')?.textContent ?? '') as EditorConfig)
window.hostPage.onmessage = (text) => answer(JSON.parse(text) as EditorCall)
post({ type: 'ready' })
