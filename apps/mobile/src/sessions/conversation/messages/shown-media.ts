/*
 * Trims the tool messages of a conversation in place, one turn at a time. Pictures and cards are
 * compared only within their turn, so the same one may show again in a later turn.
 */
import { collectMobileMarkdownImages } from '../../rich-text/markdown/markdown-images'
import type { NormalizedMessage } from './normalized-message'

/**
 * A steering message and a synthetic trigger leave the running turn open, although both are of
 * kind `user`.
 */
const opensTurn = ({ kind, isSyntheticTrigger, source }: NormalizedMessage) =>
  kind === 'user' && !isSyntheticTrigger && source.agentMeta?.delivery !== 'steer'

/** Takes from each turn's tool calls the pictures that its text shows, and every card but the first of its id. */
export function dedupeToolImagesAgainstAssistantMarkdown(messages: NormalizedMessage[]): void {
  let turn: NormalizedMessage[] = []
  for (const message of messages) {
    if (opensTurn(message)) {
      dedupeTurn(turn)
      turn = []
    }
    turn.push(message)
  }
  // No opener follows the last turn, so it is handled here.
  dedupeTurn(turn)
}

function dedupeTurn(turn: readonly NormalizedMessage[]): void {
  const tools = turn.filter(({ kind, cardIds, media }) => kind === 'tool' && (cardIds || media))
  if (tools.length === 0) return
  const shown = new Set(
    turn.flatMap(({ kind, body }) =>
      kind === 'assistant' ? collectMobileMarkdownImages(body).map(({ url }) => url) : [],
    ),
  )
  const cards = new Set<string>()
  for (const tool of tools) {
    // `cards.add` returns the set, which is truthy, so a first sighting is noted and kept at once:
    // `x, x, y` becomes `x, y`.
    tool.cardIds &&= tool.cardIds.filter((id) => !cards.has(id) && cards.add(id))
    tool.media &&= tool.media.filter(({ kind, url }) => kind !== 'image' || !shown.has(url))
  }
}
