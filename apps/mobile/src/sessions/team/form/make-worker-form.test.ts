/*
 * Checks how the form for a new worker is put together from remembered roles, defaults, offered
 * agents and the user's own choices, by calling plain functions without rendering anything.
 * Several cases spread `nothing`, where no source has arrived yet, and add just the part they are
 * about. One case goes full circle, from a typed role through the form and its remember mutation
 * back to an equal form.
 */
import { withRememberedBrumeRole } from 'tamber-shared/team/worker-roles'
import { expect, it } from 'vitest'
import { i18n } from '@/i18n/i18n'
import {
  brumePrefsFromHostDefaults,
  brumeRoleRememberMutation,
  listedBrumeRoles,
  resolveBrumeRoleInput,
} from '../roles/worker-roles'
import { agentsForWorkers, makeWorkerForm, withWorkerRole } from './make-worker-form'
import { convergeBrumeWorkerModel, narrowBrumeWorkerProvider } from './worker-model'

/**
 * The architect's bypassPermissions differs from the auto of the prefs, so a result shows which of
 * the two was used.
 */
const memory = {
  prefs: { ...brumePrefsFromHostDefaults(), lastAgent: 'pi' as const, workerPermissionMode: 'auto' as const },
  entries: [{ role: 'architect', task: 'Draw it', permission: 'bypassPermissions' as const }],
}
const nothing = { memory: null, offeredAgents: null, capabilitiesOf: () => null, providers: null }
const capabilities = (efforts: string[], more = {}) => ({
  ...{ hasFastMode: true, ...more },
  availableModels: [{ id: 'm', efforts, defaultEffort: null, supportsFastMode: true, supportsUltrafastMode: false }],
})

it('comes to the same form, whichever part of it is known first', () => {
  const touched = { role: 'architect', permissionMode: 'auto' as const }
  expect(makeWorkerForm(nothing, touched)).toMatchObject({ role: 'architect', permissionMode: 'auto' })
  // The list puts codex first, but agentsForWorkers sorts by its own fixed order, so claude-code
  // replaces the missing pi. The touched auto beats the architect's remembered bypassPermissions,
  // while the untouched task still comes from the role.
  const form = makeWorkerForm({ ...nothing, memory, offeredAgents: ['codex', 'claude-code'] }, touched)
  // The last used agent isn't there any more.
  expect(form).toMatchObject({ agent: 'claude-code', initialTask: 'Draw it', permissionMode: 'auto' })
  expect(makeWorkerForm({ ...nothing, memory }, { agent: 'codex' }).agent).toBe('codex')
})

it('keeps what was written when the role changes, and nothing else', () => {
  expect(withWorkerRole({ initialTask: 'Mine' }, 'architect', memory)).toEqual({
    role: 'architect',
    initialTask: 'Mine',
  })
  expect(withWorkerRole({ initialTask: '' }, 'architect', memory)).toEqual({ role: 'architect' })
  // This task is the architect's own, so it counts as brought by the role and leaves with it.
  expect(withWorkerRole({ role: 'architect', initialTask: 'Draw it' }, 'developer', memory)).toEqual({
    role: 'developer',
  })
})

it('offers a remembered model only as the agent can still run it', () => {
  const choice = { id: 'm', providerId: null, effort: 'max', fast: 'ultrafast' as const }
  const converge = (given: object) => convergeBrumeWorkerModel(choice, given as never)
  // The model lacks max and names no default effort, so low is expected. Ultrafast falls to false,
  // not to plain fast, although the model supports that.
  expect(converge(capabilities(['low', 'high']))).toEqual({ ...choice, effort: 'low', fast: false })
  expect(converge({ ...capabilities([]), availableModels: [] })).toBeNull()
  expect(agentsForWorkers(['pi', 'codex'])).toEqual(['codex', 'pi'])
})

it('remembers a task of one’s own, not one that comes with the role', () => {
  const form = makeWorkerForm(nothing, { role: 'tester' })
  expect(form.initialTask).not.toBe('')
  // The task came with the role, so the mutation leaves the key out altogether.
  expect(brumeRoleRememberMutation(form, 'tester')).not.toHaveProperty('task')
  expect(brumeRoleRememberMutation({ ...form, initialTask: 'Mine' }, 'tester')).toMatchObject({ task: 'Mine' })
  // A current role that isn't among the entries leads the list; the remembered ones follow, then
  // the standard ones.
  expect(listedBrumeRoles(memory.entries, 'poet')).toEqual(['poet', 'architect', 'reviewer', 'developer', 'tester'])
})

it('offers again what a role typed in one’s own language did last, also on another computer', () => {
  i18n.changeLanguage('de')
  const role = resolveBrumeRoleInput(' prüfer ')
  i18n.changeLanguage('en')
  expect(role).toBe('reviewer')
  const model = { id: 'm', providerId: null, effort: 'low', fast: false }
  const chosen = { role, agent: 'pi' as const, model, modelSelectionExplicit: true, agentDeviceId: 'studio' }
  const made = makeWorkerForm(nothing, { ...chosen, initialTask: 'Mine', permissionMode: 'auto' })
  const entries = withRememberedBrumeRole([], brumeRoleRememberMutation(made, role))
  // The offered list has no pi, yet pi stays: a remembered agentDeviceId keeps the agent, since it
  // runs by way of another computer.
  const again = makeWorkerForm({ ...nothing, memory: { ...memory, entries }, offeredAgents: ['codex'] }, { role })
  // The mark of a choice by hand belongs to the form it was made in and doesn't come back with the
  // role.
  const { modelSelectionExplicit: _, ...offered } = made
  expect(again).toEqual(offered)
})

it('lets go of a remembered provider that has the model no more, not of one chosen by hand', () => {
  const provider = (id: string) => ({
    ...{ id, connected: true, source: 'user', agents: ['codex'], routing: { codex: {} } },
    models: { codex: [{ id: 'm', name: 'M', contextWindow: 1, efforts: ['low'] }] },
  })
  const model = { id: 'm', providerId: 'gone', effort: 'max', fast: true }
  const form = { ...makeWorkerForm(nothing, { agent: 'codex' }), model }
  const providers = [provider('openai')] as never
  const usual = { id: 'm', providerId: null, effort: 'low', fast: false }
  // No provider is called gone, so the route falls back to null, and max becomes low, the one
  // effort the model has here.
  expect(narrowBrumeWorkerProvider(form, providers).model).toEqual(usual)
  expect(narrowBrumeWorkerProvider({ ...form, modelSelectionExplicit: true }, providers).model).toEqual(model)
})
