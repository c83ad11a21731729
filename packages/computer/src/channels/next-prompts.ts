/*
 * Suggests a next prompt for a session's latest finished turn, by fixed rules about the tools used
 * in it. The handler first compares the requested revision with the session, then looks for a
 * stored suggestion, and only then reads the messages. The result is stored under the session's
 * id, so a newer turn replaces the older suggestion.
 */
import { HOST } from 'tamber-shared/channels'
import { isRecord } from 'tamber-shared/is-record'
import type { StoredMessage } from '../data/store.ts'
import { fields, knownSession } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

interface Thought {
  revision: number
  prompt: string | null
}

/** What the user may want to say next. It is thought of once for each turn, and only when somebody asks for it. */
export const nextPromptChannels: ChannelGroup = (desktop) => [
  serve(HOST.predictNextPrompt, ([request]) => {
    const { sessionId, completionRevision, cacheOnly } = fields(request)
    const { id, lastTurnEndedAt } = knownSession(desktop, sessionId)
    // The request is about a turn that is no longer the latest, so there is nothing to suggest and
    // nothing is stored.
    if (lastTurnEndedAt !== completionRevision) return { prompt: null }
    const name = `next prompt ${id}`
    const known = desktop.store.value<Thought | null>(name, null)
    // A stored null counts as an answer too, so a turn that ended without a suggestion is not
    // looked at again.
    if (known && known.revision === completionRevision) return { prompt: known.prompt }
    if (cacheOnly === true) return { prompt: null }
    const prompt = thinkOf(desktop.store.messages(id))
    desktop.store.setValue(name, { revision: completionRevision, prompt })
    return { prompt }
  }),
]

function thinkOf(rows: StoredMessage[]): string | null {
  const turn = rows.slice(rows.findLastIndex(({ role }) => role === 'user'))
  if (turn.some(({ role }) => role === 'error')) return null
  const hasUsed = (tool: string) =>
    turn.some(({ role, content }) => role === 'tool_use' && isRecord(content) && content.toolName === tool)
  // The order decides: a turn that used both Edit and Bash gets the suggestion for edits.
  if (hasUsed('Edit') || hasUsed('Write')) return 'Check that nothing else broke'
  if (hasUsed('Bash')) return 'What should I look at first?'
  return 'Write that down in the readme'
}
