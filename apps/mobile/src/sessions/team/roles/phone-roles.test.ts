/*
 * Checks that a role remembered on the phone is kept apart by account and by computer, and that
 * clearing removes it. The auth owner is shared module state, so each switch steers the reads and
 * writes after it.
 */
import { expect, it } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { readPhoneRoles, rememberRoleOnPhone } from './phone-roles'
import { clearPhoneRoles } from './phone-roles-storage'

it('remembers workers for a computer that can’t, for this account and this computer alone', async () => {
  setMobileAuthOwner('ada')
  const agentModel = { model: 'opus-5', effort: 'low', fast: false, providerId: null }
  await rememberRoleOnPhone('attic', {
    ...{ kind: 'remember', role: 'gardener', task: 'Look after the moss', permission: 'auto' },
    choice: { agent: 'claude-code', agentModel },
  })
  const { entries, prefs } = await readPhoneRoles('attic')
  expect(entries).toMatchObject([{ role: 'gardener', task: 'Look after the moss' }])
  expect(prefs).toMatchObject({ lastAgent: 'claude-code', agents: { 'claude-code': agentModel } })
  expect((await readPhoneRoles('studio')).entries).toEqual([])
  setMobileAuthOwner('grace')
  expect((await readPhoneRoles('attic')).entries).toEqual([])
  // Back to the account that wrote the entry; under the other one the list was empty already and
  // would prove nothing about clearing.
  setMobileAuthOwner('ada')
  await clearPhoneRoles()
  expect((await readPhoneRoles('attic')).entries).toEqual([])
})
