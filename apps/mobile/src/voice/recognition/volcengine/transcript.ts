import { asRecord } from '@/lib/read-record'
import { needsBlank } from '../../run/word-blanks'

const TEXT_FIELDS = ['text', 'transcript', 'sentence', 'asr_text']

/** All texts in fields of these names, at any depth. */
export function collectStringFields(value: unknown, names: readonly string[]): string[] {
  if (typeof value !== 'object' || value === null) return []
  const fields = Object.entries(value).flatMap(([name, field]) => [
    ...(!Array.isArray(value) && typeof field === 'string' && names.includes(name.toLowerCase()) ? [field] : []),
    ...collectStringFields(field, names),
  ])
  return fields
}

/** An answer repeats the text in parts; the longest is all of it. */
export const volcengineTranscript = (payload: unknown): string =>
  collectStringFields(payload, TEXT_FIELDS)
    .map((text) => text.trim())
    .reduce((longest, text) => (text.length > longest.length ? text : longest), '')

interface Utterance {
  text: string
  definite: boolean
  endMs: number
}

const withoutBlanks = (text: string) => text.replace(/\s+/g, '')

/** The stretches of the result that has exactly this text; null without one. */
function utterancesOf(payload: unknown, text: string): Utterance[] | null {
  const given = asRecord(payload)?.result
  const results = Array.isArray(given) ? given : [given]
  const result = results.map(asRecord).find((candidate) => candidate?.text === text)
  if (!Array.isArray(result?.utterances) || result.utterances.length === 0) return null
  return result.utterances.map((value) => {
    const utterance = asRecord(value)
    const endMs = utterance?.end_time
    const isText = typeof utterance?.text === 'string'
    return {
      text: isText ? (utterance?.text as string) : '',
      definite: utterance?.definite === true && isText,
      endMs: typeof endMs === 'number' && Number.isFinite(endMs) && endMs > 0 ? endMs : 0,
    }
  })
}

/** Whether the service will change nothing of this text any more, and until when it has heard it. */
export function getVolcengineTranscriptConfirmation(
  payload: unknown,
  text: string,
): { confirmed: boolean; endMs: number } {
  const utterances = text ? utterancesOf(payload, text) : null
  const confirmed =
    utterances?.every(({ definite }) => definite) === true &&
    withoutBlanks(utterances.map((utterance) => utterance.text).join('')) === withoutBlanks(text)
  return { confirmed, endMs: confirmed ? (utterances?.at(-1)?.endMs ?? 0) : 0 }
}

export function hasDefiniteUtterance(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  return (value as { definite?: unknown }).definite === true || Object.values(value).some(hasDefiniteUtterance)
}

/** What of the text is settled, from its beginning. */
export function definiteVolcengineTranscriptPrefix(payload: unknown, text: string): string {
  if (!text || !hasDefiniteUtterance(payload)) return ''
  const utterances = utterancesOf(payload, text)
  if (!utterances) return text
  const open = utterances.findIndex(({ definite }) => !definite)
  const settled = utterances.slice(0, open < 0 ? undefined : open)
  const definite = withoutBlanks(settled.map((utterance) => utterance.text).join(''))
  let matched = 0
  for (let at = 0; at < text.length && matched < definite.length; at++) {
    if (/\s/.test(text[at] as string)) continue
    if (text[at] !== definite[matched]) return ''
    matched += 1
    if (matched === definite.length) return text.slice(0, at + 1)
  }
  return ''
}

const isWord = (character: string | undefined) => character !== undefined && /[A-Za-z0-9]/.test(character)

/** Joins what was written before a connection was lost with what came after: words that both have stand once. */
export function mergeRecoveredTranscript(earlierText: string, laterText: string): string {
  const earlier = earlierText.trim()
  const later = laterText.trim()
  if (!earlier || !later) return earlier || later
  for (let length = Math.min(earlier.length, later.length); length > 0; length--) {
    const overlap = later.slice(0, length)
    if (!earlier.endsWith(overlap)) continue
    const cutsWord = isWord(earlier[earlier.length - length - 1]) || isWord(later[length])
    if (!/[A-Za-z0-9]/.test(overlap) || !cutsWord) return earlier + later.slice(length)
  }
  return `${earlier}${needsBlank(earlier, later) ? ' ' : ''}${later}`
}
