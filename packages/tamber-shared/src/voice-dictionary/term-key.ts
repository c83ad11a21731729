/**
 * Brings dictionary terms into one form and derives the key by which they are compared. Learned
 * actions are then grouped by that key, so spellings that differ in case or spacing count as one
 * term.
 */
export const MAX_DICTIONARY_TERM_CHARS = 120
/** A learned candidate that was seen so often is an entry. */
export const DICTIONARY_CANDIDATE_PROMOTION_COUNT = 2

export function normalizeDictionaryTermText(value: unknown): string {
  if (typeof value !== 'string') return ''
  // The second trim is needed because the cut may fall right after a space.
  return value.replace(/\s+/g, ' ').trim().slice(0, MAX_DICTIONARY_TERM_CHARS).trim()
}

export const dictionaryTermKey = (value: unknown) => normalizeDictionaryTermText(value).toLowerCase()

export interface DictionaryLearningAction {
  action: 'add_candidate' | 'add_entry' | 'update_entry'
  term: string
  aliases?: string[]
  confidence: string
}

const STRENGTH = { add_candidate: 0, add_entry: 1, update_entry: 2 }

/** One action for each term: the strongest that was proposed, with the aliases of all. */
export function coalesceDictionaryLearningActions<T extends DictionaryLearningAction>(actions: readonly T[]): T[] {
  const merged = new Map<string, T>()
  for (const action of actions) {
    const term = normalizeDictionaryTermText(action.term)
    const key = dictionaryTermKey(term)
    // A doubtful action is skipped whole, so its aliases are lost too.
    if (action.confidence === 'low' || !key) continue
    const known = merged.get(key)
    const aliases = new Map<string, string>()
    for (const alias of [...(known?.aliases ?? []), ...(action.aliases ?? [])]) {
      const aliasKey = dictionaryTermKey(alias)
      // The first spelling of an alias stays, and the term is never its own alias.
      if (aliasKey && aliasKey !== key && !aliases.has(aliasKey))
        aliases.set(aliasKey, normalizeDictionaryTermText(alias))
    }
    // At equal strength the earlier action stays.
    const winner = known && STRENGTH[known.action] >= STRENGTH[action.action] ? known : action
    merged.set(key, { ...winner, term: normalizeDictionaryTermText(winner.term), aliases: [...aliases.values()] })
  }
  return [...merged.values()]
}
