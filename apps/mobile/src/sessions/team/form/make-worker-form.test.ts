import { expect, it } from 'vitest'
import { brumePrefsFromHostDefaults, brumeRoleRememberMutation, listedBrumeRoles } from '../roles/worker-roles'
import { agentsForWorkers, convergeBrumeWorkerModel, makeWorkerForm, withWorkerRole } from './make-worker-form'

const memory = {
  prefs: { ...brumePrefsFromHostDefaults(), lastAgent: 'pi' as const, workerPermissionMode: 'auto' as const },
  entries: [{ role: 'architect', task: 'Draw it', permission: 'bypassPermissions' as const }],
}
const capabilities = (efforts: string[], more = {}) => ({
  ...{ hasFastMode: true, ...more },
  availableModels: [{ id: 'm', efforts, defaultEffort: null, supportsFastMode: true, supportsUltrafastMode: false }],
})

it('comes to the same form, whichever part of it is known first', () => {
  const touched = { role: 'architect', permissionMode: 'auto' as const }
  const late = { memory: null, offeredAgents: null, capabilitiesOf: () => null }
  expect(makeWorkerForm(late, touched)).toMatchObject({ role: 'architect', permissionMode: 'auto' })
  const form = makeWorkerForm({ ...late, memory, offeredAgents: ['codex', 'claude-code'] }, touched)
  // The last used agent isn't there any more.
  expect(form).toMatchObject({ agent: 'claude-code', initialTask: 'Draw it', permissionMode: 'auto' })
  expect(makeWorkerForm({ ...late, memory }, { agent: 'codex' }).agent).toBe('codex')
})

it('keeps what was written when the role changes, and nothing else', () => {
  expect(withWorkerRole({ initialTask: 'Mine' }, 'architect', memory)).toEqual({
    role: 'architect',
    initialTask: 'Mine',
  })
  expect(withWorkerRole({ initialTask: '' }, 'architect', memory)).toEqual({ role: 'architect' })
  expect(withWorkerRole({ role: 'architect', initialTask: 'Draw it' }, 'developer', memory)).toEqual({
    role: 'developer',
  })
})

it('offers a remembered model only as the agent can still run it', () => {
  const choice = { id: 'm', providerId: null, effort: 'max', fast: 'ultrafast' as const }
  const converge = (given: object) => convergeBrumeWorkerModel(choice, given as never)
  expect(converge(capabilities(['low', 'high']))).toEqual({ ...choice, effort: 'low', fast: false })
  expect(converge({ ...capabilities([]), availableModels: [] })).toBeNull()
  expect(agentsForWorkers(['pi', 'codex'])).toEqual(['codex', 'pi'])
})

it('remembers a task of one’s own, not one that comes with the role', () => {
  const form = makeWorkerForm({ memory: null, offeredAgents: null, capabilitiesOf: () => null }, { role: 'tester' })
  expect(form.initialTask).not.toBe('')
  expect(brumeRoleRememberMutation(form, 'tester')).not.toHaveProperty('task')
  expect(brumeRoleRememberMutation({ ...form, initialTask: 'Mine' }, 'tester')).toMatchObject({ task: 'Mine' })
  expect(listedBrumeRoles(memory.entries, 'poet')).toEqual(['poet', 'architect', 'reviewer', 'developer', 'tester'])
})
