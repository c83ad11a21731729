/*
 * Runs `changeParameters` against ports that write their calls into one shared list, so the tests
 * can check the order of effects as well as their arguments. `setUp` makes the row and ports of
 * one case: in force or not, accepted or refused, storing or failing, here or on another computer.
 * The change under test always goes from `before` to `after`.
 */
import type { UnifiedModelEntry } from 'model-providers/unified-entries'
import { expect, test, vi } from 'vitest'
import type { MobileModelConfig } from '../unified/model-config'
import type { UnifiedPickerRow } from '../unified/picker-types'
import { changeParameters } from './parameter-changes'

const capability = (agent: string, wireModelId: string) => ({
  agent,
  wireModelId,
  efforts: ['low', 'high'],
  defaultEffort: 'low',
})
/**
 * The two agents know the same model by different wire ids, so a mix-up of the ids would show in
 * the recorded calls.
 */
const entry = {
  ...{ providerId: 'xai', modelId: 'grok-4', candidates: ['codex', 'pi'], recommended: 'pi' },
  capabilities: { codex: capability('codex', 'xai/grok-4'), pi: capability('pi', 'grok-4') },
} as unknown as UnifiedModelEntry
/**
 * The agents differ too, so an `apply` with `pi` after one with `codex` can be recognised as the
 * way back.
 */
const before: MobileModelConfig = { providerId: 'xai', modelId: 'grok-4', agent: 'pi', effort: 'low', fast: false }
const after: MobileModelConfig = { ...before, modelId: 'xai/grok-4', agent: 'codex', effort: 'high' }

function setUp({ selected = true, accepts = true, stores = true, remote = false } = {}) {
  const row = {
    ...{ key: 'k', entry, config: before, selected },
    ...(remote ? { remoteDevice: { deviceId: 'mac', name: 'Mac' } } : {}),
  } as UnifiedPickerRow
  const calls: unknown[] = []
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void calls.push([name, ...args])
  // There is no `clearEffort` or `clearFast` here, so a reset has to write the defaults instead of
  // clearing.
  const memory = { getEffort: vi.fn(), getFast: vi.fn(), setEffort: note('effort'), setFast: note('fast') }
  const ports = {
    ...{
      memory,
      agents: ['codex', 'pi'] as const,
      remember: (_: unknown, config: unknown) => note('remember')(config),
    },
    // Noted before the answer is given, so a refused attempt is recorded too.
    apply: async (_: unknown, config: MobileModelConfig) => {
      calls.push(['apply', config.agent])
      return accepts
    },
    // Throws before it notes anything: a failed store leaves no `engine` call.
    saveEngine: async (key: string, agent: unknown) => {
      if (!stores) throw new Error('full')
      calls.push(['engine', key, agent])
    },
  }
  const run = (reset = false) =>
    changeParameters({ row, config: after, reset, live: selected ? before : null, wasFavorite: false }, ports)
  return { calls, run }
}
/**
 * Made from the model id of the entry, not from a wire id, so one key covers both agents.
 */
const KEY = '["xai","grok-4"]'

test('what is in force changes first, then it is remembered', async () => {
  const { calls, run } = setUp()
  expect(await run()).toBe('parametersSaved')
  const remembered = [
    ['engine', KEY, 'codex'],
    ['effort', 'codex', 'xai', 'xai/grok-4', 'high'],
    ['fast', 'codex', 'xai', 'xai/grok-4', false],
  ]
  expect(calls).toEqual([['apply', 'codex'], ...remembered])
  const other = setUp({ selected: false })
  await other.run()
  expect(other.calls).toEqual(remembered)
})

test('whatever fails, the task and the row say the same afterwards', async () => {
  const refused = setUp({ accepts: false })
  expect([await refused.run(), refused.calls]).toEqual([false, [['apply', 'codex']]])
  const full = setUp({ stores: false })
  await expect(full.run()).rejects.toThrow('full')
  // The engine could not be stored, so the second `apply` puts the earlier configuration back in
  // force before the error is passed on.
  expect(full.calls).toEqual([
    ['apply', 'codex'],
    ['apply', 'pi'],
  ])
})

test('back to the recommendation goes for every agent; on another computer nothing is chosen for this one', async () => {
  const own = setUp({ selected: false })
  expect(await own.run(true)).toBe('restoredHint')
  // Each agent gets its own default effort under its own wire id, though only one of them was in
  // use. The `fast` calls are left out of the comparison.
  expect(own.calls.filter((call) => (call as string[])[0] !== 'fast')).toEqual([
    ['engine', KEY, null],
    ['effort', 'codex', 'xai', 'xai/grok-4', 'low'],
    ['effort', 'pi', 'xai', 'grok-4', 'low'],
  ])
  const remote = setUp({ selected: false, remote: true })
  expect(await remote.run()).toBeNull()
  expect(remote.calls.map((call) => (call as string[])[0])).toEqual(['effort', 'fast', 'remember'])
})
