/*
 * Reads a text as a relay, where each mentioned bot gets the words up to the next mention as its
 * task. It uses the same entries and tokens as ordinary mentions. One piece that does not fit
 * makes the whole result null, so a caller never gets a partial relay.
 */
import { buildLabelEntries, type MentionContext, scanMentionTokens } from './mention-labels'

export interface RelayStep {
  botId: string
  task: string
}
/**
 * Is placed inside character classes, so the characters must stay valid there.
 */
const SEPARATORS = '\\n，,。.;；、→>：:'
const CONNECTIVE = /(?:然后|接着|随后|之后|最后|再由|再|\b(?:and then|then|next))\s*$/i
const ENDS_WITH_SEPARATOR = new RegExp(`[${SEPARATORS}]\\s*$`)
const EDGES = new RegExp(`^[\\s${SEPARATORS}-]+|[\\s${SEPARATORS}-]+$`, 'g')
const UNKNOWN_MENTION = /@\S/

/** A text that hands work from bot to bot, as its tasks in order; null for any other. */
export function splitBotGroupRelaySteps(text: string, context: Omit<MentionContext, 'tracked'>): RelayStep[] | null {
  const tokens = scanMentionTokens(text, buildLabelEntries(context))
  const [first] = tokens
  // Words before the first mention are allowed and dropped, unless they hold an "@" with something
  // right behind it.
  if (!first || UNKNOWN_MENTION.test(text.slice(0, first.start))) return null
  const steps: RelayStep[] = []
  for (const [at, { end, entry }] of tokens.entries()) {
    const next = tokens[at + 1]
    const [botId, ...others] = entry.botIds
    // A step needs exactly one bot, so shared names and group labels end the attempt.
    if (!botId || others.length > 0 || entry.all || entry.allBots) return null
    const between = text.slice(end, next?.start)
    const own = next ? between.replace(CONNECTIVE, '') : between
    // " draft it, then " loses "then" and still ends in a comma, so it passes, and the task
    // becomes "draft it". Without the comma the result is null. The last step needs no separator.
    if (next && own.trim() && !ENDS_WITH_SEPARATOR.test(own)) return null
    const task = own.replace(EDGES, '')
    if (!task || UNKNOWN_MENTION.test(task)) return null
    steps.push({ botId, task })
  }
  return steps
}
