/*
 * Invents a conversation of any length and turns it into the items that the message list draws.
 * Each turn adds a question and an answer whose ending depends on the turn number, so the mix of
 * content repeats in a fixed pattern. Nothing is random or read from the clock, so equal arguments
 * give equal rows.
 */
import type { MessageRow } from 'tamber-shared/records'
import { buildMobileMessageRenderItems } from '@/sessions/conversation/items/mobile-render-items'

export interface LongConversationOptions {
  /** Diagrams and formulas, which are the dearest to draw. */
  media?: boolean
}
/**
 * A fixed start keeps the times the same in each run. Turn 3 asks 15 seconds after it and answers
 * at 17.
 */
const BEGIN = Date.UTC(2026, 0, 1)

function ending(turn: number, media: boolean): string {
  // Tested first, because some turns fit two cases: 32 divides by 8 and also leaves 2 when divided
  // by 5. It gets a diagram with media and code without.
  if (media && turn % 8 === 0)
    return `\`\`\`mermaid\nflowchart TD\n  A[Turn ${turn}] --> B{Ready?}\n  B -->|yes| C[Done]\n  B -->|no| C\n\`\`\``
  if (media && turn % 10 === 3) return `$$\n\\sum_{k=1}^{n} k^2 = \\frac{n(n+1)(2n+1)}{6} \\tag{${turn}}\n$$`
  if (turn % 5 === 2)
    return `\`\`\`ts\nfunction turn${turn}(value: number) {\n  return value * ${turn}\n}\n\`\`\`\n\n| One | Two | Three |\n| --- | --- | --- |\n| ${turn} | ${2 * turn} | ${3 * turn} |\n| a | b | c |`
  return `- The first point of turn ${turn}\n- A second point\n- A third point\n\nThat is all there is to say.`
}

/** A question and an answer each turn, all made up. */
export function buildListPerfMessages(turns: number, { media = true }: LongConversationOptions = {}): MessageRow[] {
  const rows: MessageRow[] = []
  const add = (id: string, role: string, seconds: number, content: object) =>
    rows.push({
      ...{ id, clientId: id, sessionId: 'perf-session', role, toolUseId: null, agentMeta: null, content },
      createdAt: new Date(BEGIN + seconds * 1_000).toISOString(),
    })
  for (let turn = 0; turn < turns; turn++) {
    const question = `第 ${turn} 轮：请总结第 ${turn} 步的结果。`
    const answer = `## Turn ${turn}\n\nStep ${turn} went **well**: \`step(${turn})\` did what [its page](https://docs.zephyn.example/${turn}) says.\n\n${ending(turn, media)}`
    add(`u-${turn}`, 'user', 5 * turn, { text: question, images: [], files: [] })
    add(`a-${turn}`, 'assistant', 5 * turn + 2, { text: answer })
  }
  // No turns give an empty list, and a fraction counts as one more turn.
  return rows
}

export const buildListPerfRenderItems = (turns: number, options?: LongConversationOptions) =>
  buildMobileMessageRenderItems(buildListPerfMessages(turns, options), { isSessionStreaming: false })
