/*
 * Tests the roster against a simulated chat world, then the pure functions that place companions
 * in rows and settle a move. The first two tests refresh a real CloudRoster and read the outcome
 * from the shared cache, which is therefore cleared after each test. The others work on hand-made
 * rows and actors.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type ChatWorld, createChatWorld } from '@/chat/testing/chat-world'
import { peekCachedCloudHome } from '@/resources/cached-chat'
import { toRemoteCollectionRow } from '@/resources/remote-collection-rows'
import { normalizeRemoteResource } from '@/resources/remote-resource'
import { clearRemoteResourceCache } from '@/resources/remote-resource-snapshot'
import { cloudSwitchTick } from '../move/home-switch'
import { CloudRoster } from './cloud-roster'
import { CLOUD_ROW_REVISION, type CloudActor, cloudActorForRow, cloudCompanionRows } from './cloud-rows'

let world: ChatWorld
beforeEach(() => {
  world = createChatWorld()
  world.groups.addCompanion({ name: 'Moss', owner: 'ada', deviceId: 'desk' })
})
afterEach(async () => {
  world.end()
  await clearRemoteResourceCache()
})

function openRoster() {
  const { client } = world.startPhone()
  const account = { client, current: () => true, enabled: true, userId: 'ada', realm: 'global' as const }
  const readDevices = async () => ({ devices: [{ deviceId: 'desk', name: 'Desk' }] as never })
  return new CloudRoster({ account, readDevices })
}
const home = () => peekCachedCloudHome('ada', 'global')

test('the roster is kept, and a failed reading changes nothing but says so', async () => {
  const roster = openRoster()
  await roster.refresh()
  expect(home()).toMatchObject({ supported: true, deviceNames: [['desk', 'Desk']] })
  expect(home()?.actors.find(({ name }) => name === 'Moss')).toMatchObject({ externalId: 'moss', homeDeviceId: 'desk' })
  world.setFate(() => 500)
  await roster.refresh()
  // The refusal's code fits the roster's pattern and is kept as it is. The actors of the first
  // reading are still in the cache, both of them.
  expect([roster.error.get(), home()?.actors.length]).toEqual(['REFUSED_ON_REQUEST', 2])
  world.setFate(() => 'fine')
  await roster.refresh()
  expect(roster.error.get()).toBeNull()
})

test('a companion moves only from where the user saw it', async () => {
  const roster = openRoster()
  await roster.refresh()
  const moss = home()?.actors.find(({ name }) => name === 'Moss')?.id ?? ''
  // Moss lives on the desk, so a move that expects the studio is refused and answers with the real
  // home. The same move expecting the desk goes through.
  expect(await roster.setHome(moss, 'attic', 'studio')).toEqual({ ok: false, homeDeviceId: 'desk' })
  expect(await roster.setHome(moss, 'attic', 'desk')).toEqual({ ok: true, homeDeviceId: 'attic' })
})

const moss: CloudActor = {
  ...{ id: 'actor', kind: 'bot', externalId: 'moss', name: 'Moss', avatar: null, homeDeviceId: 'desk' },
}
/**
 * A row as a computer would list it. Its revision '1' sets it apart from rows made out of the
 * cloud's data, which carry CLOUD_ROW_REVISION.
 */
function listed(deviceId: string, id = 'moss') {
  const ref = { collectionId: 'teammates', kind: 'bot', id }
  const item = normalizeRemoteResource({ ref, revision: '1', display: { title: id }, links: [] }, 'teammates')
  if (!item) throw new Error('no row')
  return toRemoteCollectionRow({ deviceId, deviceName: deviceId }, item)
}

test('a companion shows once, at its home, also while that says nothing of it', () => {
  const placesOf = (rows: ReturnType<typeof cloudCompanionRows>) =>
    rows.map(({ host, item }) => [host.deviceId, item.ref.id, item.revision])
  const fern = listed('desk', 'fern')
  // The attic's Moss is dropped because the cloud houses it on the desk. Fern is unknown to the
  // cloud and passes untouched.
  expect(placesOf(cloudCompanionRows([fern, listed('attic'), listed('desk')], [moss]))).toEqual([
    ['desk', 'fern', '1'],
    ['desk', 'moss', '1'],
  ])
  // Only the attic lists Moss here, so that row goes and one for the desk is made from the actor.
  // The second actor has an empty externalId and gets no row.
  const missing = cloudCompanionRows([fern, listed('attic')], [moss, { ...moss, externalId: '' }])
  expect(placesOf(missing)).toEqual([
    ['desk', 'fern', '1'],
    ['desk', 'moss', CLOUD_ROW_REVISION],
  ])
  expect(missing.map((row) => cloudActorForRow([moss], row)?.id ?? null)).toEqual([null, 'actor'])
})

test('a moved companion has arrived once its new home lists it, however late somebody looks', () => {
  const target = { deviceId: 'attic', name: 'Attic' }
  const waiting = { phase: 'waiting' as const, target, since: 0 }
  const accept = ({ item }: ReturnType<typeof listed>) => item.revision !== CLOUD_ROW_REVISION
  const phaseAt = (now: number, rows: ReturnType<typeof listed>[]) =>
    cloudSwitchTick(waiting, rows, 'moss', now, accept).state.phase
  // No computer lists Moss, so its one row at the attic comes from the cloud, and accept turns it
  // down by its revision.
  const promised = cloudCompanionRows([], [{ ...moss, homeDeviceId: 'attic' }])
  // With since at 0 the wait still holds at 89,999 and is over at 90,000. A real row at that same
  // 90,000 gives idle, so arrival wins over the timeout.
  expect([phaseAt(89_999, promised), phaseAt(90_000, promised)]).toEqual(['waiting', 'timeout'])
  expect(phaseAt(90_000, [listed('attic')])).toBe('idle')
})
