/*
 * Answers from the session's own record with its model, provider, agent, effort, speed and
 * machine. If the session names an agent device that is known, the providers and the machine's
 * name come from there, otherwise from this desktop.
 */
import { agentKindForSession } from 'tamber-shared/agent-kind'
import type { OpenRecord } from 'tamber-shared/records'
import { agentName } from '../../models/agent-names.ts'
import type { Scene } from '../scene.ts'

export const tellModel: Scene = {
  words: /\b(which|what) model\b/i,
  about: '"which model"     it says with what it runs, and where',
  async play(turn) {
    const { store, options, models } = turn.desktop
    // A session that the store does not know reads as an empty record, so the lookups below give
    // undefined instead of throwing.
    const session: OpenRecord = store.session(turn.sessionId) ?? {}
    const { agentKind, agentDeviceId, model, providerId, effort, fastMode } = session
    const agent = agentKindForSession(agentKind)
    const elsewhere = typeof agentDeviceId === 'string' ? models.placeOf(agentDeviceId) : null
    const providers = elsewhere?.providers ?? models.providers
    const provider = providers.find(({ id }) => id === providerId)
    // `ultrafast` has to be tested first: it is truthy as well and would otherwise be told as
    // plain `fast`.
    const speed = fastMode === 'ultrafast' ? 'ultra-fast' : fastMode ? 'fast' : 'standard'
    const lines = [
      ['Model', `\`${model}\``],
      ['From', provider?.name ?? 'whoever has it'],
      ['Agent', agentName(agent)],
      ['Effort', effort || 'none'],
      ['Speed', speed],
      ['On', elsewhere?.name ?? options.name],
    ]
    await turn.say(lines.map(([name, value]) => `- ${name}: ${value}`).join('\n'), { isLast: true })
  },
}
