/*
 * Checks which reading positions survive opening other conversations, clearing, a change of
 * account and a restart. Each `start` loads the modules anew, so only what reached the temporary
 * directory carries over.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { settle } from '@/lib/manual-clock'

const disk = mkdtempSync(join(tmpdir(), 'positions-'))
// Has to be set before `start` imports the storage modules.
vi.stubEnv('ZEPHYN_STATE_DIR', disk)
afterAll(() => rmSync(disk, { recursive: true }))

/** The app as it starts; what an earlier run stored is there. */
async function start(account: string) {
  vi.resetModules()
  const { setMobileAuthOwner } = await import('@/auth/auth-owner')
  const positions = await import('./reading-positions')
  const { setAppState } = await import('@/platform/device/app-state.node')
  setMobileAuthOwner(account)
  return { ...positions, signIn: setMobileAuthOwner, leave: () => setAppState('background') }
}

test('a place is given up with its conversation, and none outlives its account', async () => {
  const { clearMessageReadingPositions: clear, messageReadingPosition: take, signIn } = await start('ann')
  const first = take('desk', '0')
  first.write('here')
  // Sessions 0 to 7 fill all eight places.
  for (let at = 1; at <= 7; at++) take('desk', `${at}`).write(at)
  // Taking it is what counts as reading it.
  expect(take('desk', '0').read()).toBe('here')
  // Now 2 and 3 are the oldest, and opening 8 and 9 pushes them out.
  const second = take('desk', '1')
  for (const session of ['8', '9']) take('desk', session)
  expect([first.read(), take('desk', '2').read()]).toEqual(['here', undefined])
  clear(undefined, '1')
  second.write('late')
  expect([second.read(), take('desk', '1').read()]).toEqual([undefined, undefined])
  signIn('bob')
  first.write('late')
  expect([first.read(), take('desk', '0').read()]).toEqual([undefined, undefined])
})

test('after a start the reader finds the place again, another account does not', async () => {
  const before = await start('ann')
  before.messageReadingPosition('desk', 's').write('here')
  // Going to the background saves at once, without waiting for the write delay.
  before.leave()
  const read = async (account: string) => {
    const position = (await start(account)).messageReadingPosition('desk', 's')
    // Lets the stored value load before it is read.
    await settle()
    return position.read()
  }
  // Bob reads first, which also shows that his start leaves Ann's place on disk.
  expect([await read('bob'), await read('ann')]).toEqual([undefined, 'here'])
  before.clearMessageReadingPositions()
  expect(await read('ann')).toBeUndefined()
})
