/** A word of the user's, and how it was misheard before. */
export interface DictionaryAliasHint {
  term: string
  frequency: number
  aliases: readonly { text: string; count: number }[]
}

const MOST_HINTS = 1_000
const MOST_ALIASES = 8
const MOST_LINES = 20
const MOST_CHARS = 1_200

const collapsed = (value: unknown): string => (typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : '')
const matchForm = (text: string): string => collapsed(text).toLocaleLowerCase()
/**
 * Counts are whole and at least 1: 2.7 becomes 2, while 0 and what is no finite number become 1.
 */
const timesOf = (value: unknown): number => (Number.isFinite(value) ? Math.max(1, Math.trunc(value as number)) : 1)

/** Tells the model which of the dictated words may be a misheard one of the dictionary. */
export function buildUserDictionaryMatches(dictation: string, hints: unknown): string | undefined {
  // An empty dictation, as in the warmup request, gives no matches.
  const said = matchForm(dictation)
  if (!said || !Array.isArray(hints)) return undefined
  // The hints are cut to the first 1,000 before they are sorted, so their incoming order matters
  // for longer lists. Hints without a term or a usable alias drop out.
  const known = (hints as Partial<DictionaryAliasHint>[]).slice(0, MOST_HINTS).flatMap((hint) => {
    const term = collapsed(hint?.term)
    const aliases = (Array.isArray(hint?.aliases) ? hint.aliases : [])
      .slice(0, MOST_ALIASES)
      .map((alias) => ({ text: collapsed(alias?.text), count: timesOf(alias?.count) }))
      .filter(({ text }) => text !== '' && matchForm(text) !== matchForm(term))
      .sort((a, b) => b.count - a.count || b.text.length - a.text.length)
    return term && aliases.length > 0 ? [{ term, aliases, frequency: timesOf(hint?.frequency) }] : []
  })
  // Frequent terms come first because at most 20 lines are written; ties go to the term whose top
  // alias was heard more often.
  known.sort((a, b) => b.frequency - a.frequency || (b.aliases[0]?.count ?? 0) - (a.aliases[0]?.count ?? 0))
  const lines = new Map<string, string>()
  for (const { term, aliases } of known) {
    if (lines.size === MOST_LINES) break
    // Aliases are tried by count, then by length. With "heifer" heard 5 times and "zeffer" 3
    // times, "heifer" is named if both occur.
    const heard = aliases.find(({ text }) => said.includes(matchForm(text)))
    // Terms that differ just in case share one line, and the first to match keeps it.
    if (heard && !lines.has(matchForm(term))) lines.set(matchForm(term), `- “${heard.text}” 可能是 “${term}”`)
  }
  return [...lines.values()].join('\n').slice(0, MOST_CHARS).trim() || undefined
}
