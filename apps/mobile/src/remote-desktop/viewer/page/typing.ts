import { DESKTOP_KEY_CODES, type DesktopInput, MAX_INPUT_TEXT } from 'tamber-shared/remote-desktop/input'

/** A phone's keyboard deletes only where something stands. */
const FILLER = '\u200b\u200b\u200b\u200b'
const MODIFIERS = [
  ['ctrlKey', 'ControlLeft'],
  ['altKey', 'AltLeft'],
  ['shiftKey', 'ShiftLeft'],
  ['metaKey', 'MetaLeft'],
] as const

/** No letter is cut in two, whatever its length. */
export function textEvents(text: string): DesktopInput[] {
  const events: DesktopInput[] = []
  let rest = text
  while (rest) {
    const isCut = /[\ud800-\udbff]/.test(rest[MAX_INPUT_TEXT - 1] ?? '')
    const piece = rest.slice(0, isCut ? MAX_INPUT_TEXT - 1 : MAX_INPUT_TEXT)
    events.push({ kind: 'text', text: piece })
    rest = rest.slice(piece.length)
  }
  return events
}

export const keyStroke = (codes: string[]): DesktopInput[] => [
  ...codes.map((code): DesktopInput => ({ kind: 'key', code, down: true })),
  ...codes.toReversed().map((code): DesktopInput => ({ kind: 'key', code, down: false })),
]

/**
 * The phone's own keyboard and a real one. Words come as text, whole and in any script; what writes nothing, or is
 * pressed together with a command key, goes over as keys.
 */
export function listenToTyping(field: HTMLTextAreaElement, send: (events: DesktopInput[]) => void): void {
  let isComposing = false
  const reset = () => {
    field.value = FILLER
    field.setSelectionRange(FILLER.length, FILLER.length)
  }
  const take = () => {
    const typed = field.value.replaceAll('\u200b', '')
    const erased = FILLER.length - (field.value.length - typed.length)
    reset()
    const strokes = typed ? [] : Array.from({ length: erased }, () => keyStroke(['Backspace'])).flat()
    // A line break is a key: it also sends a form.
    const lines = typed
      .split('\n')
      .flatMap((line, at) => [...(at > 0 ? keyStroke(['Enter']) : []), ...textEvents(line)])
    if (strokes.length + lines.length > 0) send([...strokes, ...lines])
  }
  reset()
  field.addEventListener('focus', reset)
  field.addEventListener('compositionstart', () => {
    isComposing = true
  })
  field.addEventListener('compositionend', () => {
    isComposing = false
    take()
  })
  field.addEventListener('input', () => {
    if (!isComposing) take()
  })
  field.addEventListener('keydown', (event) => {
    if (event.isComposing || event.keyCode === 229) return
    const isOrder = event.ctrlKey || event.metaKey || (event.altKey && event.key.length > 1)
    const writes = event.key.length === 1 || event.key === 'Enter' || event.key === 'Backspace' || event.key === 'Dead'
    const code = event.code.replace(/^Numpad(?=Enter)/, '')
    if ((writes && !isOrder) || !DESKTOP_KEY_CODES.includes(code) || MODIFIERS.some(([, own]) => own === code)) return
    event.preventDefault()
    event.stopPropagation()
    const held = MODIFIERS.filter(([name]) => event[name]).map(([, own]) => own)
    send(keyStroke([...held, code]))
  })
}
