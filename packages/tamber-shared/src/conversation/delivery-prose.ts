import { hasRichAnswer } from './rich-answer-segments.ts'

/** Text of this length is written to be read, wherever it stands in a turn. */
const MIN_PROSE_LENGTH = 400
/** Headings, tables, code blocks and the like are not how an agent talks to itself. */
const PROSE_FORMS = [
  /^#{1,4}\s+\S/m,
  /^\s*\|.+\|\s*\n\s*\|?\s*:?-{2,}/m,
  /^\s*(?:`{3}|~{3})/m,
  /!\[[^\]\n]*\]\([^)\n]+\)/,
]
const LIST_ENTRY = /^\s*(?:[-*+]|\d+[.)])\s+\S/gm
const MIN_LIST_ENTRIES = 3

/** Tells an answer meant for the user from a remark between two steps of work. */
export function isDeliveryProseText(text: string): boolean {
  const trimmed = text.trim()
  if (trimmed === '') return false
  if (trimmed.length >= MIN_PROSE_LENGTH || hasRichAnswer(trimmed)) return true
  return PROSE_FORMS.some((form) => form.test(trimmed)) || (trimmed.match(LIST_ENTRY)?.length ?? 0) >= MIN_LIST_ENTRIES
}
