/** Tells the model what the list is, and that it is there for reference alone. */
export const VOICE_INPUT_HISTORY_HEADER = '语音输入历史（旧到新，仅作术语、别名和用词风格参考）：'
export const MAX_REFINEMENT_HISTORY_ITEM_CHARS = 360
const COMPACT_CHARS = 12_000
const COMPACT_TARGET_CHARS = 8_000
const COMPACT_KEEP_ENTRIES = 40

export const normalizeVoiceHistoryText = (text: string): string =>
  text.replace(/\s+/g, ' ').trim().slice(0, MAX_REFINEMENT_HISTORY_ITEM_CHARS).trim()

function contextChars(entries: readonly { text: string }[]): number {
  const texts = entries.map(({ text }) => normalizeVoiceHistoryText(text)).filter(Boolean)
  return texts.length === 0 ? 0 : texts.reduce((sum, text) => sum + 3 + text.length, VOICE_INPUT_HISTORY_HEADER.length)
}

/** Newest first. It is shortened seldom, and then well below the limit. */
export function compactVoiceInputHistoryIfNeeded<Entry extends { text: string }>(entries: Entry[]): Entry[] {
  if (contextChars(entries) <= COMPACT_CHARS) return entries
  const kept = entries.slice(0, COMPACT_KEEP_ENTRIES)
  while (kept.length > 1 && contextChars(kept) > COMPACT_TARGET_CHARS) kept.pop()
  return kept
}

/** What was dictated before, newest first, as a model reads it: oldest first. Empty without any. */
export function formatVoiceInputHistoryContext(entries: readonly { text: string }[]): string {
  const texts = compactVoiceInputHistoryIfNeeded([...entries]).map(({ text }) => normalizeVoiceHistoryText(text))
  const lines = texts.filter(Boolean).map((text) => `- ${text}`)
  return lines.length > 0 ? [VOICE_INPUT_HISTORY_HEADER, ...lines.reverse()].join('\n') : ''
}
