/*
 * Checks where an agent ends up after a pick and how often the user is asked, then how a stored
 * wish to switch is cleaned up. The question is replaced by a mock, so no sheet is shown.
 */
import type { OpenRecord } from 'tamber-shared/records'
import { expect, test, vi } from 'vitest'
import { normalizeSessionAgentSwitchIntent } from '@/models/agents/agent-switch-intent'
import { confirmAgentLocationForPick } from './agent-confirmations'

const intentTo = (agentDeviceId: string | null) =>
  normalizeSessionAgentSwitchIntent({ targetAgentKind: 'codex', model: 'm', agentDeviceId })

test('an agent moves only when its user agrees, and is asked about once', async () => {
  const pick = async (
    session: OpenRecord,
    catalogDeviceId: string | null,
    intent: ReturnType<typeof intentTo> = null,
    agrees = true,
  ) => {
    // Gives the prepared answer and counts the questions; each result below is the decision
    // followed by that count.
    const ask = vi.fn(async () => agrees)
    const decision = await confirmAgentLocationForPick(
      {
        ...{ session, catalogDeviceId, intent, movable: !('fixed' in session) },
        ...{ sourceAgentKind: 'codex', targetAgentKind: 'codex', deviceName: (id: string) => id, hostName: 'Desk' },
      } as const,
      ask,
    )
    return [decision, ask.mock.calls.length]
  }
  // In order: staying, going home with consent, going home refused, a move that the intent already
  // names and so is not asked about, and a fixed agent, turned down without a question.
  expect(await pick({}, null)).toEqual([{}, 0])
  expect(await pick({ agentDeviceId: 'other' }, null)).toEqual([{ agentDeviceId: null }, 1])
  expect(await pick({ agentDeviceId: 'other' }, null, null, false)).toEqual([null, 1])
  expect(await pick({}, 'other', intentTo('other'))).toEqual([{ agentDeviceId: 'other' }, 0])
  expect(await pick({ fixed: true }, 'other')).toEqual([null, 0])
})

test('a wish that makes no sense is none; back to the own computer differs from staying', () => {
  const wish = { targetAgentKind: 'pi', model: 'm' }
  expect(normalizeSessionAgentSwitchIntent({ ...wish, effort: '', agentDeviceId: null, more: 1 })).toEqual({
    ...wish,
    ...{ providerId: null, agentDeviceId: null },
  })
  expect(normalizeSessionAgentSwitchIntent(wish)).not.toHaveProperty('agentDeviceId')
  // One bad field spoils the whole wish, whereas the empty effort above is merely dropped.
  for (const broken of [{ effort: null }, { fastMode: null }, { agentDeviceId: '' }, { model: '' }, { providerId: 1 }])
    expect(normalizeSessionAgentSwitchIntent({ ...wish, ...broken })).toBeNull()
})
