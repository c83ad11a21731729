/*
 * Plays an answer that shows a small app: it adds the app to the desktop, writes a row that
 * describes its resource and first result, and then ends with a sentence.
 */
import { addSmallApp, flowOf } from '../../plugins/small-apps.ts'
import type { Scene } from '../scene.ts'

export const showSmallApp: Scene = {
  words: /\bsmall app\b/i,
  about: '"small app"       a page of the water meter, whose slider works; "hostile": its twin, which tries to get out',
  async play(turn) {
    const kind = /\bhostile\b/i.test(turn.request) ? 'hostile' : 'meter'
    // The app is added first because the row below must carry the id that this call returns.
    const clientId = addSmallApp(turn.desktop, turn.sessionId, kind)
    const mcpApp = {
      ...{ version: 1, serverId: 'meter', serverRevision: '1', resourceUri: `ui://meter/${kind}`, arguments: {} },
      tool: { name: 'show_meter', title: 'Water meter', inputSchema: { type: 'object' } },
      result: { content: [{ type: 'text', text: `${flowOf(turn.desktop)} litres run each hour.` }] },
    }
    turn.write({ clientId, role: 'assistant', content: { mcpApp }, agentMeta: { systemCardType: 'mcp-app' } })
    await turn.say('You can set the flow yourself.', { isLast: true })
  },
}
