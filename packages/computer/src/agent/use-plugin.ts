import type { OpenRecord } from 'tamber-shared/records'
import type { Turn } from './turn.ts'

/** The agent has a plugin do something, which may stand on a card in the conversation from then on. */
export const usePlugin = (turn: Turn, instanceKey: string, tool: string, input: OpenRecord = {}) =>
  turn.use(`mcp__${instanceKey}__${tool}`, input, async () => {
    const cardId = await turn.desktop.plugins.useTool(turn.sessionId, instanceKey, tool, input)
    return JSON.stringify({ zqt_card_id: cardId })
  })
