/*
 * Runs CompanionCreation against a computer started for each test, with real loading and real
 * actions over the test phone. The `line` object of a sheet can lose an answer after the computer
 * has acted, or change the name that the computer proposes. Sheets opened in the same test share
 * the computer and the kept request but no memory, which is how a restart of the app is played.
 */
import { startComputer } from 'computer/testing/test-phone'
import { COMPANION_CREATE_REF } from 'tamber-shared/remote-resources'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { invokeRemoteResourceAction } from '@/resources/remote-resource-client'
import { loadCompanionProfile } from '../profile/load-companion-profile'
import type { CompanionProfilePanel } from '../profile/profile-data'
import { CompanionCreation } from './companion-creation'
import { keptCreation } from './kept-creation'

const COLLECTION = 'teammates'
let computer: ReturnType<typeof startComputer>
beforeEach(async () => {
  computer = startComputer()
  await computer.phone.open()
})
afterEach(async () => {
  // A request left open by one test would otherwise be restored by the first sheet of the next.
  await keptCreation('computer', COLLECTION).forget()
  await computer.end()
})

/** The sheet after a start of the app. */
async function openSheet() {
  // Both fields are read at the time of a call, so a test can change them after the sheet is open.
  const line = { losesAnswers: false, proposedName: '' }
  const invoke = ((_device: string, channel: string, args: unknown[]) =>
    computer.phone.invoke(channel, ...args)) as never
  const creation = new CompanionCreation({
    async load() {
      const data = await loadCompanionProfile(invoke, 'computer', COMPANION_CREATE_REF, 'en')
      // The empty name at the start leaves the form blocked until a test enters or proposes one.
      const propose = (panel: CompanionProfilePanel) => ({
        ...panel,
        values: { ...panel.values, name: line.proposedName },
      })
      return { ...data, panels: data.panels.map(propose) }
    },
    async run(actionId, input) {
      const host = { deviceId: 'computer', deviceName: '' }
      const action = { collectionId: COLLECTION, actionId, resourceRef: COMPANION_CREATE_REF, input }
      const reply = await invokeRemoteResourceAction(invoke, host, action, 'en')
      // Thrown after the action has run, so the companion may exist. The message holds neither of
      // the codes that settle takes as definite, and the request stays open.
      if (line.losesAnswers) throw new Error('[INVOKE_TIMEOUT]')
      return reply
    },
    fits: () => true,
    isOnline: () => true,
    kept: keptCreation('computer', COLLECTION),
  })
  // The same order as in the hook: the reload must find the open request, or the proposed values
  // could replace the restored ones.
  await creation.restore()
  await creation.reload(true)
  const name = (text: string) => creation.edit({ ...creation.state.get().values, name: text })
  return { creation, line, name }
}
const names = async () => {
  const client = { protocolVersion: 1, primitives: [] }
  const reply = await computer.phone.invoke('tamber:remote-resources:list', { client, collectionId: COLLECTION })
  return (reply.items as { display: { title: string } }[]).map(({ display }) => display.title)
}

test('a companion whose making was never confirmed is made once, also by an app that was killed meanwhile', async () => {
  const before = await openSheet()
  before.name('Juniper')
  before.line.losesAnswers = true
  // The first call marks itself busy before its first await, so the second returns null at once;
  // the first gets null from the lost answer.
  expect(await Promise.all([before.creation.submit(), before.creation.submit()])).toEqual([null, null])
  expect(before.creation.state.get()).toMatchObject({ hasFailed: true, isOutcomeUnknown: true })

  const after = await openSheet()
  expect(after.creation.state.get()).toMatchObject({ isOutcomeUnknown: true, values: { name: 'Juniper' } })
  // The values are compared with those of the open request, so a restored form counts as
  // unchanged.
  expect(after.creation.isDirty()).toBe(false)
  // The same input reuses the kept request id, which lets the computer answer with the companion
  // it already made.
  expect(await after.creation.submit()).toMatchObject({ kind: 'bot' })
  expect((await names()).filter((name) => name === 'Juniper')).toHaveLength(1)
  expect((await openSheet()).creation.state.get().values.name).toBe('')
})

test('after an open outcome another name makes somebody else', async () => {
  const { creation, line, name } = await openSheet()
  name('Juniper')
  line.losesAnswers = true
  await creation.submit()
  line.losesAnswers = false
  // The input now differs from the open request, so submit draws a new request id.
  name('Sorrel')
  await creation.submit()
  expect(await names()).toEqual(expect.arrayContaining(['Juniper', 'Sorrel']))
})

test('a name that is taken is told, and what was entered stays', async () => {
  const { creation, name } = await openSheet()
  expect(creation.isBlocked()).toBe(true)
  name('Fern')
  await creation.submit()
  // ALREADY_EXISTS is a definite answer: the request is forgotten and the outcome counts as known.
  expect(creation.state.get()).toMatchObject({ isNameTaken: true, isOutcomeUnknown: false, values: { name: 'Fern' } })
})

test('what nobody has entered follows what the computer proposes; a request with an open end stays as it was', async () => {
  const { creation, line, name } = await openSheet()
  const proposed = async (text: string) => {
    line.proposedName = text
    await creation.reload(true)
    return [creation.state.get().values.name, creation.isDirty()]
  }
  expect(await proposed('Thyme')).toEqual(['Thyme', false])
  expect(await proposed('Mint')).toEqual(['Mint', false])
  line.losesAnswers = true
  await creation.submit()
  // The open request holds Mint, so Basil is ignored and the next submit repeats the same input.
  expect(await proposed('Basil')).toEqual(['Mint', false])
  line.losesAnswers = false
  await creation.submit()
  expect((await names()).filter((made) => made === 'Mint')).toHaveLength(1)
  name('Sage')
  expect(await proposed('Dill')).toEqual(['Sage', true])
})

test('the models follow the computer until the user arranges some', async () => {
  const { creation } = await openSheet()
  expect(creation.state.get().values.modelChain).toContain('sonnet-5')
  // An empty chain differs from the current one, which marks the models as the user's own.
  creation.editModels({ ...creation.state.get().values, modelChain: '[]' })
  await creation.reload()
  expect(creation.state.get().values.modelChain).toBe('[]')
})
