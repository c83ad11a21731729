/*
 * Runs the preferences store on an in-memory map in place of the phone's storage. A test can mark
 * a key as unreadable and clear the mark again, as with a disk that fails for a while. The
 * signed-in account is state outside the store, so it is set before each test, and a test switches
 * it to see what another account reads.
 */
import { beforeEach, expect, it } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { createNewSessionPreferences } from './new-session-preferences'

/** A store whose disk refuses to read some keys. */
function createDisk() {
  const texts = new Map<string, string>()
  const unreadable = new Set<string>()
  const keyOf = (part: string) => [...texts.keys()].find((key) => key.includes(part)) ?? ''
  const preferences = createNewSessionPreferences({
    async getItem(key) {
      // Thrown in an async function, this reaches the store as a rejected promise, which its load
      // turns into an unread part.
      if (unreadable.has(key)) throw new Error('The disk is busy')
      return texts.get(key) ?? null
    },
    setItem: async (key, text) => void texts.set(key, text),
    removeItem: async (key) => void texts.delete(key),
  })
  return { ...preferences, unreadable, keyOf }
}

beforeEach(() => setMobileAuthOwner('ada'))

it('loses nothing when a part can’t be read while another is saved', async () => {
  const { saveNewSessionPreferences: save, readNewSessionPreferences: read, unreadable, keyOf } = createDisk()
  await save({ workingDirForDevice: { deviceId: 'desk', workingDir: '/garden' } })
  const folders = keyOf('working-directories')
  unreadable.add(folders)
  // The shared part can be read and is written with the new agent; the folders part is skipped, so
  // '/roof' is dropped and the stored '/garden' stays.
  await save({ agentKind: 'codex', workingDirForDevice: { deviceId: 'attic', workingDir: '/roof' } })
  expect(await read()).toMatchObject({ agentKind: 'codex', workingDirByDevice: {} })
  unreadable.delete(folders)
  expect(await read()).toMatchObject({ agentKind: 'codex', workingDirByDevice: { desk: '/garden' } })
})

it('gives nobody the folders of another account, nor the full access that it has allowed', async () => {
  const { saveNewSessionPreferences: save, readNewSessionPreferences: read } = createDisk()
  // The mode is kept for the phone, the confirmation for the account, so the two go to different
  // keys.
  await save({ hasConfirmedFullAccess: true, permissionModeForAgent: { agentKind: 'pi', mode: 'bypassPermissions' } })
  await save({ workingDirForDevice: { deviceId: 'desk', workingDir: '/garden' } })
  setMobileAuthOwner('grace')
  expect(await read()).toMatchObject({ workingDirByDevice: {}, hasConfirmedFullAccess: false })
  setMobileAuthOwner('ada')
  expect(await read()).toMatchObject({ workingDirByDevice: { desk: '/garden' }, hasConfirmedFullAccess: true })
})
