import type { HostPage } from '@/platform/views/embedded-page-types'
import type { ComposerNode } from '../../document/composer-document'
import type { CaretPosition, SelectionPrefix } from '../../document/document-selection'
import type { ComposerWebMessage, EditorCall, EditorConfig } from '../editor-messages'
import { addedNodes } from './added-nodes'
import { readEdges, watchBodyDrag } from './body-drag'
import { EditHistory } from './edit-history'
import { drawNodes, keepTail, nodeOfPiece, pieceBeside, placeCaret, prefixOf, readNodes } from './editor-dom'

declare global {
  interface Window {
    hostPage: HostPage
  }
}

const MAX_IMAGES = 20
const MAX_IMAGE = 40_000_000
const TAKEN_IMAGES = /^image\/(gif|hei[cf]|jpeg|png|webp)$/
const MAX_PASTE = 4_000_000
const root = document.getElementById('editor') as HTMLElement
const post = (message: ComposerWebMessage) => window.hostPage.post(JSON.stringify(message))

let documentId = 0
let history = new EditHistory({ nodes: [], caret: { textLength: 0, atomCount: 0 } })
let isComposing = false
let pastes = 0
const pendingPastes = new Set<string>()
/** What the app was last told when it asked. */
let told: readonly ComposerNode[] = []
/** The text when it was last sent from the keyboard. The user may type on before the app asks for it. */
let submitted: readonly ComposerNode[] = []

// What stands there

const selectionEnds = (): [SelectionPrefix, SelectionPrefix] => {
  const selection = getSelection()
  const range = selection?.rangeCount && root.contains(selection.anchorNode) ? selection.getRangeAt(0) : null
  if (!range) {
    const end = prefixOf(root, root, root.childNodes.length)
    return [end, end]
  }
  return [prefixOf(root, range.startContainer, range.startOffset), prefixOf(root, range.endContainer, range.endOffset)]
}

/** A point of the page as one of the document: the text behind so many characters and pieces. */
function caretAt(nodes: readonly ComposerNode[], { textLength, atomCount }: SelectionPrefix): CaretPosition {
  let text = textLength
  let atoms = atomCount
  for (const [nodeIndex, node] of nodes.entries()) {
    if (node.type !== 'text') {
      if (atoms === 0) return { nodeIndex, offset: 0 }
      atoms -= 1
    } else if (text < node.text.length || (text === node.text.length && atoms === 0)) return { nodeIndex, offset: text }
    else text -= node.text.length
  }
  return { nodeIndex: nodes.length, offset: 0 }
}

function showBlank(nodes: readonly ComposerNode[]): void {
  root.classList.toggle('blank', nodes.length === 0)
}

function tellChange(isTyping: boolean): void {
  const nodes = readNodes(root)
  showBlank(nodes)
  // Half a word of a composing keyboard is no step to go back to.
  if (!isComposing) history.note({ nodes, caret: selectionEnds()[1] }, isTyping, performance.now())
  post({ type: 'change', documentId, document: { version: 1, nodes } })
}

function redraw(nodes: readonly ComposerNode[], caret: CaretPosition | null): void {
  drawNodes(root, nodes)
  showBlank(nodes)
  if (document.activeElement === root) placeCaret(root, nodes, caret)
}

/** Puts nodes in the place of what is selected. */
function replaceSelection(inserted: readonly ComposerNode[]): void {
  const nodes = readNodes(root)
  const [start, end] = selectionEnds()
  const before: ComposerNode[] = []
  const after: ComposerNode[] = []
  const passed = { textLength: 0, atomCount: 0 }
  for (const node of nodes) {
    if (node.type !== 'text') {
      if (passed.atomCount < start.atomCount) before.push(node)
      else if (passed.atomCount >= end.atomCount) after.push(node)
      passed.atomCount += 1
      continue
    }
    const from = Math.max(0, start.textLength - passed.textLength)
    const to = Math.max(0, end.textLength - passed.textLength)
    if (from >= node.text.length) before.push(node)
    else if (from > 0) before.push({ type: 'text', text: node.text.slice(0, from) })
    if (to === 0) after.push(node)
    else if (to < node.text.length) after.push({ type: 'text', text: node.text.slice(to) })
    passed.textLength += node.text.length
  }
  const joined = [...before, ...inserted]
  const all = mergeTexts([...joined, ...after])
  root.focus({ preventScroll: true })
  redraw(all, after.length > 0 ? caretAt(all, prefixLength(joined)) : null)
  showCaret()
  tellChange(false)
}

const prefixLength = (nodes: readonly ComposerNode[]): SelectionPrefix => ({
  textLength: nodes.reduce((sum, node) => sum + (node.type === 'text' ? node.text.length : 0), 0),
  atomCount: nodes.filter((node) => node.type !== 'text').length,
})

function mergeTexts(nodes: readonly ComposerNode[]): ComposerNode[] {
  const merged: ComposerNode[] = []
  for (const node of nodes) {
    const last = merged.at(-1)
    if (node.type === 'text' && last?.type === 'text' && !node.slashCommand && !last.slashCommand)
      merged[merged.length - 1] = { type: 'text', text: last.text + node.text }
    else merged.push(node)
  }
  return merged
}

function showCaret(): void {
  const selection = getSelection()
  if (!selection?.rangeCount) return
  const caret = selection.getRangeAt(0).getClientRects()[0]
  if (!caret) {
    document.body.scrollTop = document.body.scrollHeight
    return
  }
  if (caret.bottom > innerHeight) document.body.scrollTop += caret.bottom - innerHeight
  else if (caret.top < 0) document.body.scrollTop += caret.top
}

function travel(by: -1 | 1): void {
  const moment = history.step(by)
  if (!moment) return
  redraw(moment.nodes, caretAt(moment.nodes, moment.caret))
  showCaret()
  post({ type: 'change', documentId, document: { version: 1, nodes: moment.nodes } })
}

// What the user does

root.addEventListener('compositionstart', () => {
  isComposing = true
})
root.addEventListener('compositionend', () => {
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
      event.preventDefault()
      travel(event.inputType === 'historyUndo' ? -1 : 1)
      return
    case 'insertParagraph':
    case 'insertLineBreak':
      replace([{ type: 'text', text: '\n' }])
      return
    case 'deleteContentBackward':
    case 'deleteWordBackward':
    case 'deleteContentForward':
    case 'deleteWordForward': {
      const piece = pieceBeside(root, event.inputType.endsWith('Backward') ? 'before' : 'after')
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
  const isCommand = event.ctrlKey || event.metaKey
  if (!isCommand || event.isComposing) return
  const key = event.key.toLowerCase()
  if (key === 'enter') {
    event.preventDefault()
    submitted = readNodes(root)
    post({ type: 'submit' })
  } else if (key === 'z' || key === 'y') {
    event.preventDefault()
    travel(key === 'y' || event.shiftKey ? 1 : -1)
  }
})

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
  const taken = files.slice(0, MAX_IMAGES)
  post({ type: 'paste-images-start', requestId, count: taken.length })
  for (const [index, file] of taken.entries()) {
    const url = await new Promise<string | null>((resolve) => {
      const reader = new FileReader()
      reader.onload = () => resolve(String(reader.result))
      reader.onerror = () => resolve(null)
      reader.readAsDataURL(file)
    })
    const base64 = url?.slice(url.indexOf(',') + 1)
    // Told at once: a picture that never arrives would keep its place in the message.
    if (base64 && base64.length <= MAX_IMAGE && TAKEN_IMAGES.test(file.type))
      post({ type: 'paste-image', requestId, index, base64, mimeType: file.type, name: file.name.slice(0, 255) })
    else post({ type: 'paste-image-failed', requestId, index })
  }
}

function take(event: Event, data: DataTransfer | null): void {
  event.preventDefault()
  const images = [...(data?.files ?? [])].filter(({ type }) => type.startsWith('image/'))
  if (images.length > 0) void takeImages(images)
  else takeText(data?.getData('text/plain'))
}
root.addEventListener('paste', (event) => take(event, event.clipboardData))
root.addEventListener('drop', (event) => take(event, event.dataTransfer))
root.addEventListener('copy', (event) => copySelection(event))
root.addEventListener('cut', (event) => {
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
  if (!range || range.collapsed) return
  event.preventDefault()
  const words: string[] = []
  for (const child of root.childNodes) {
    if (!range.intersectsNode(child)) continue
    if (child.nodeType === Node.TEXT_NODE) {
      const text = child.nodeValue ?? ''
      const from = child === range.startContainer ? range.startOffset : 0
      const to = child === range.endContainer ? range.endOffset : text.length
      words.push(text.slice(from, to).replaceAll('\u200b', ''))
    } else if (child instanceof HTMLElement && child.classList.contains('piece')) {
      words.push(textOfPiece(nodeOfPiece(child)))
    }
  }
  event.clipboardData?.setData('text/plain', words.join(''))
}

root.addEventListener('focus', () => post({ type: 'focus' }))
root.addEventListener('blur', () => post({ type: 'blur' }))
document.body.addEventListener('click', (event) => {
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
      const hasFocus = document.activeElement === root
      // Else the keyboard would write the word it composes into the new text. The page tells that word as the old one's.
      if (isComposing) root.blur()
      documentId = call.documentId
      pendingPastes.clear()
      const typed = call.keepsTyped ? addedNodes(told, readNodes(root)) : []
      const nodes = mergeTexts([...call.nodes, ...typed])
      if (call.focus || hasFocus) root.focus({ preventScroll: true })
      redraw(nodes, call.caret)
      const moment = { nodes, caret: prefixLength(nodes) }
      if (call.isEdit) history.note(moment, false, performance.now())
      else history = new EditHistory(moment)
      if (call.focus) showCaret()
      if (typed.length > 0) post({ type: 'change', documentId, document: { version: 1, nodes } })
      return
    }
    case 'snapshot': {
      const pendingPaste = pendingPastes.size > 0
      const nodes = readNodes(root)
      told = call.atSubmit ? submitted : nodes
      const snapshot = { version: 1, nodes: told }
      post({ type: 'snapshot', requestId: call.requestId, documentId, pendingPaste, document: snapshot })
      if (call.atSubmit) post({ type: 'change', documentId, document: { version: 1, nodes } })
      return
    }
    case 'insertNode':
      replaceSelection([call.node, { type: 'text', text: ' ' }])
      return
    case 'insertPaste':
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

configure(JSON.parse(document.getElementById('config')?.textContent ?? '') as EditorConfig)
window.hostPage.onmessage = (text) => answer(JSON.parse(text) as EditorCall)
post({ type: 'ready' })
