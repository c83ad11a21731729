/*
 * Turns a selection made in rendered text into a quote or a side chat question. Offsets are first
 * resolved to text, then the chosen action passes that text to the caller's handlers; blank
 * selections stop on the way.
 */
import { i18n } from '@/i18n/i18n'

export interface SelectionQuoteHandlers {
  commitQuote(text: string): void
  askInSideChat?(text: string): void
}

export type SelectionMenuAction = 'quote' | 'side-chat'

/**
 * A function, so the label is looked up in the language of the moment.
 */
export const selectionQuoteMenuLabel = (): string => i18n.t('message.quote.menuLabel')

/** The selected piece of a text that is drawn in parts. */
export function sliceRenderedSelection(parts: readonly string[], start: number, end: number): string | null {
  if (parts.length === 0 || end <= start) return null
  const text = parts.join('')
  // Offsets count across the joined parts: 1 to 3 in "ab" and "cd" gives "bc".
  const from = Math.min(Math.max(0, start), text.length)
  const selected = text.slice(from, Math.max(from, end))
  return selected.trim() ? selected : null
}

export function handleSelectionQuoteMenuAction(
  selection: { start: number; end: number },
  parts: readonly string[],
  handlers: SelectionQuoteHandlers,
  action: SelectionMenuAction = 'quote',
): void {
  const text = sliceRenderedSelection(parts, selection.start, selection.end)
  if (text) commitSelectionMenuAction(action, text, handlers)
}

export function commitSelectionMenuAction(
  action: SelectionMenuAction,
  text: string,
  handlers: SelectionQuoteHandlers,
): void {
  // Checked again for callers that bring their own text.
  if (!text.trim()) return
  if (action === 'quote') handlers.commitQuote(text)
  else handlers.askInSideChat?.(text)
}
