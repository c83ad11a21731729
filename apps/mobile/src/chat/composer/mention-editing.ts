/*
 * Does the text work for mentions: finding the name being written, filtering who fits, putting the
 * pick into the text, and following earlier picks through later edits. Positions are offsets into
 * the plain text, with start at the "@".
 */
import {
  buildLabelEntries,
  isAddressCharacter,
  type MentionContext,
  scanMentionTokens,
  type TrackedMention,
} from '../conversation/mention-labels'

const MAX_QUERY = 32

interface Edit extends MentionContext {
  tracked: readonly TrackedMention[]
  /** The changed stretch of the text before, where the field says it. */
  editStart?: number
  editEnd?: number
}

/** The picked mentions that an edit has left whole, where they stand now. */
export function retainBotGroupTrackedMentions(previous: string, next: string, edit: Edit): TrackedMention[] {
  const { editStart = previous.length, editEnd, tracked } = edit
  const longest = Math.min(previous.length, next.length, Math.max(0, editStart))
  let prefix = 0
  while (prefix < longest && previous[prefix] === next[prefix]) prefix++
  let end = previous.length
  let nextEnd = next.length
  const lowest = Math.max(prefix, editEnd ?? prefix)
  while (end > lowest && nextEnd > prefix && previous[end - 1] === next[nextEnd - 1]) {
    end--
    nextEnd--
  }
  const moved = tracked.flatMap((mention) => {
    if (mention.start + 1 + mention.label.trim().length <= prefix) return mention
    return mention.start >= end ? { ...mention, start: mention.start + next.length - previous.length } : []
  })
  // Keeping its place is not enough for a pick: letters typed right behind a name can change what
  // is read there, so the text is scanned again.
  const tokens = scanMentionTokens(next, buildLabelEntries({ ...edit, tracked: moved }))
  return moved.filter(({ start, label }) =>
    tokens.some((token) => token.start === start && token.entry.label === label.trim()),
  )
}

/** The mention that is being written at the caret. */
export function findBotGroupMentionQuery(text: string, caret: number): { start: number; query: string } | null {
  const before = text.slice(0, Math.max(0, caret))
  const start = before.lastIndexOf('@')
  if (start < 0 || (start > 0 && isAddressCharacter(before[start - 1]))) return null
  const query = before.slice(start + 1)
  return query.length > MAX_QUERY || /\s/.test(query) ? null : { start, query }
}

/** Names that begin so, then names that have it elsewhere. */
export function filterBotGroupMentionCandidates<Candidate extends { name: string }>(
  query: string,
  candidates: readonly Candidate[],
): Candidate[] {
  // A bare "@" gives an empty query, which is found at 0 in each name, so all candidates are
  // listed in their given order.
  const wanted = query.trim().toLocaleLowerCase()
  const placeOf = ({ name }: Candidate) => name.toLocaleLowerCase().indexOf(wanted)
  return [...candidates.filter((one) => placeOf(one) === 0), ...candidates.filter((one) => placeOf(one) > 0)]
}

export function insertBotGroupMention(
  text: string,
  range: { start: number; end: number },
  label: string,
): { text: string; caret: number } {
  const rest = text.slice(range.end)
  const before = `${text.slice(0, range.start)}@${label}`
  return { text: before + (rest.startsWith(' ') ? '' : ' ') + rest, caret: before.length + 1 }
}
