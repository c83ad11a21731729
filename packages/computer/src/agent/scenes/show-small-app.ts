/*
 * Adds a small app to the session, from the `twin` plugin if the request says `hostile` and from
 * `meter` otherwise, and writes it as a row.
 */
import { addSmallApp } from '../../plugins/small-apps.ts'
import type { Scene } from '../scene.ts'

export const showSmallApp: Scene = {
  words: /\bsmall app\b/i,
  about: '"small app"       a page of the water meter, whose slider works; "hostile": its twin, which tries to get out',
  async play(turn) {
    const isHostile = /\bhostile\b/i.test(turn.request)
    const [plugin, tool] = isHostile ? ['twin', 'show'] : ['meter', 'read_flow']
    const app = await addSmallApp(turn.desktop, turn.sessionId, plugin, tool)
    // `role` and `agentMeta` follow the spread, so they win over fields of the same name.
    turn.write({ ...app, role: 'assistant', agentMeta: { systemCardType: 'mcp-app' } })
    await turn.say('You can set the flow yourself.', { isLast: true })
  },
}
