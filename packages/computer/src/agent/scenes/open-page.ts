/*
 * Asks for permission to use a web address on behalf of a tool server and answers according to the
 * decision.
 */
import type { Scene } from '../scene.ts'

export const openPage: Scene = {
  words: /\bweb page\b|\bbrowser\b/i,
  about: '"web page"        a tool server wants something done in the browser first',
  async play(turn) {
    const { behavior } = await turn.ask({
      kind: 'permission',
      toolName: 'mcp_url',
      description: 'Choose the calendar that the watering days go into.',
      input: { serverName: 'calendar', url: 'https://example.com/calendar/choose' },
    })
    // Only "allow" counts as consent; any other outcome goes on without the calendar.
    const outcome = behavior === 'allow' ? 'Thank you, I can use the calendar now.' : 'Then without the calendar.'
    await turn.say(outcome, { isLast: true })
  },
}
