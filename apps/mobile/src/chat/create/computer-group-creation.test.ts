/*
 * Runs `ComputerGroupCreation` against a fake computer that keeps its groups in memory. Switches
 * make it refuse a creation or lose the answer to one, and the tests compare what a second attempt
 * does after each.
 */
import { expect, test } from 'vitest'
import { ComputerGroupCreation } from './computer-group-creation'

const REF = { collectionId: 'bot-groups', kind: 'bot-group' }
const link = (id: string) => ({
  ...{ rel: 'member', label: id },
  target: { kind: 'resource', ref: { collectionId: 'teammates', kind: 'bot', id } },
})

/** A computer that makes groups, and whose answers can be lost. */
function computer() {
  const groups: { id: string; name: string; botIds: string[] }[] = []
  // Read at each call, so a test can change the computer's behaviour between two attempts of the
  // same `creation`.
  const state = { losesAnswer: false, refuses: false }
  const invoke = async (_device: string, channel: string, [request]: unknown[]) => {
    if (channel.endsWith(':list'))
      return {
        items: groups.map(({ id, name, botIds }) => ({
          ...{ ref: { ...REF, id }, revision: '1', display: { title: name }, links: botIds.map(link) },
        })),
      }
    // A refusal comes before the group is stored; the lost answer below comes after, so that group
    // exists although the caller sees an error.
    if (state.refuses) throw new Error('[PERMISSION_DENIED]')
    const { input } = request as { input: { name: string; botIds: string[] } }
    // Numbered by how many groups there are, so a group pushed in by a test also moves the next id
    // on.
    const id = `group-${groups.length + 1}`
    groups.push({ id, ...input })
    if (state.losesAnswer) throw new Error('INVOKE_TIMEOUT')
    return { effects: [{ kind: 'navigate', target: { kind: 'resource', ref: { ...REF, id } } }] }
  }
  const host = { deviceId: 'mini', deviceName: 'Mini' }
  const creation = new ComputerGroupCreation({ host, openLink: async () => {}, invoke: invoke as never, locale: 'en' })
  return { creation, groups, state }
}
const WANTED = { name: 'Compost', botIds: ['fern', 'moss'] }

test('a group whose making was never confirmed is found, not made again', async () => {
  const { creation, groups, state } = computer()
  state.losesAnswer = true
  await expect(creation.create(WANTED)).rejects.toThrow('INVOKE_TIMEOUT')
  state.losesAnswer = false
  // The list now holds group-1, which was not there before the first attempt, so it is taken as
  // that attempt's result.
  await expect(creation.create(WANTED)).resolves.toBe('group-1')
  expect(groups).toHaveLength(1)
  // Another one of the same name is a wish of its own.
  await expect(creation.create(WANTED)).resolves.toBe('group-2')
})

test('after a refusal there is nothing to find', async () => {
  const { creation, groups, state } = computer()
  state.refuses = true
  await expect(creation.create(WANTED)).rejects.toThrow('PERMISSION_DENIED')
  // Same name and bots, but made elsewhere. The refusal ended the search, so this group is not
  // mistaken for the wanted one and a second is made.
  groups.push({ id: 'of another phone', ...WANTED })
  state.refuses = false
  await expect(creation.create(WANTED)).resolves.toBe('group-2')
})
