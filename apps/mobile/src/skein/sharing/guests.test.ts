/*
 * Plays a guest's part with real servers in one process: a sandbox cloud, a self-hosted relay with
 * somebody else's computer behind it, and a new phone. startGuest sets these up and returns the
 * actions the tests share, with join giving the session id that later calls need. The tests follow
 * messages, photos and stored memberships through restarts, ended sharing and unreadable data.
 * What a test opens is closed through onTestFinished, so that it also happens after a failure.
 */
import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createHost } from 'computer/create-host'
import { buildLegacyAttachmentOssRef } from 'tamber-shared/attachments'
import { digestOf } from 'tamber-shared/digest'
import { expect, onTestFinished, test, vi } from 'vitest'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { EDITION_MANIFEST } from '@/auth/endpoints/builtin-manifests'
import { getSecureItem } from '@/auth/secure-storage'
import { applyResolvedClientEndpoints, DEVICE_LINK_API_BASE_URL } from '@/auth/session-realm'
import { connectLinkFeatures } from '@/device-link/link-features'
import { revokedDevicesStore } from '@/device-link/provider/revoked-devices'
import { startNewPhone } from '@/device-link/provider/testing/start-phone'
import { waitForMobileSkeinPreferences } from '@/device-link/skein/skein-preferences'
import { sharedTaskHostPeer } from '@/labels/computers/scoped-peers'
import { files } from '@/platform/files/files'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { createMobileSharedTaskApi } from '@/sessions/shared-tasks/use-shared-task-api'
import { createSandboxControl } from '../../../../../packages/sandbox/src/control-client.ts'
import { startSandbox } from '../../../../../packages/sandbox/src/sandbox.ts'
import { startSelfHostedRelay } from '../../../../../packages/sandbox/src/self-hosted/self-hosted-relay.ts'
import { tryUploadEncryptedMobileMedia } from '../encrypted-media'
import { skeinOfComputers } from '../link-feature'
import { mobileSkeinMediaRequest } from '../media/media-requests'
import { originOf } from './sharing-records'
import { currentSharingState, stopMobileSkeinSharing } from './sharing-state'

const TASK = 'Explain the watering rules'
/**
 * Tries again every 50 ms for up to 15 seconds as long as the check throws or rejects. A check
 * that merely returns false counts as passed, so conditions need an expect.
 */
const until = <Result>(check: () => Result | Promise<Result>) => vi.waitFor(check, { timeout: 15_000, interval: 50 })

/** Where the phone keeps its memberships. */
const bookKey = (deviceId: string) =>
  `zephyn.skein.sharing.v2.${digestOf(JSON.stringify([getMobileAuthOwner().accountKey, deviceId]))}`

/** Somebody new at the cloud, and a task in Ada's own network that she shares. */
async function startGuest() {
  // Port 0 lets the system pick a free one; the origin is therefore known only after the start.
  const cloud = await startSandbox({ port: 0, password: 'test', createHost })
  onTestFinished(() => cloud.close())
  const { origin } = cloud
  // Has to come before the phone starts, which otherwise would ask the addresses of the edition's
  // manifest.
  applyResolvedClientEndpoints({
    ...EDITION_MANIFEST,
    ...{ deviceLinkApiBaseUrl: origin, authApiBaseUrl: origin, region: null },
  })
  const folder = mkdtempSync(join(tmpdir(), 'guests-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const people = { accountId: 'ada', ownerName: 'Ada Lovelace', computers: ['Desk'] }
  // Both lie outside the relay, so the one started after a restart finds the state of the one
  // before.
  const kept = { stateFile: join(folder, 'state'), workFolder: join(folder, 'work') }
  const startRelay = (port: number) => startSelfHostedRelay({ port, cloud: origin, createHost, ...people, ...kept })
  let relay = await startRelay(0)
  // Reads the variable only at the end, and so closes the relay that a restart has put in place of
  // the first.
  onTestFinished(() => relay.close())
  const owner = createSandboxControl(relay.origin)
  const [desk] = await owner.computers()
  const hostId = desk?.deviceId as string
  const task = await owner.shareTask({ deviceId: hostId, title: TASK })

  await waitForMobileSkeinPreferences()
  connectLinkFeatures([skeinOfComputers])
  const { runtime, apiFetch, deviceId } = await startNewPhone(origin, createSandboxControl(origin))
  onTestFinished(() => runtime.stop())
  const api = createMobileSharedTaskApi(apiFetch, deviceId)
  const peer = sharedTaskHostPeer(task.sharedTaskId, hostId)
  const { invoke, openLink } = runtime.operations
  return {
    ...{ task, peer, api, deviceId },
    open: () => openLink(peer),
    /** Asks the shared computer. */
    ask: <Result>(channel: string, ...args: unknown[]) => invoke<Result>(peer, channel, args),
    async join() {
      // The invitation stands inside a sentence with a full stop right behind it, as people paste
      // them; it has to be found in the text.
      await api.join(`Come in: ${task.invitation}.`, 'Grace')
      await openLink(peer)
      return (await api.get(task.sharedTaskId)).sessionId
    },
    endSharing: () =>
      fetch(`${relay.origin}/__sandbox/shared-tasks/${task.sharedTaskId}/close`, {
        method: 'POST',
        body: JSON.stringify({ deviceId: hostId }),
      }),
    async restartRelay() {
      // The same port is taken again, because the phone has stored the relay's address with its
      // membership.
      const { port } = new URL(relay.origin)
      await relay.close()
      relay = await startRelay(Number(port))
    },
  }
}

test('a guest writes in a task of somebody else’s network, also after its restart, and is out soon after its end', async () => {
  const { api, ask, join, peer, endSharing, restartRelay } = await startGuest()
  const sessionId = await join()
  expect((await api.list()).map(({ title }) => title)).toContain(TASK)
  // The text doubles as the client id, so a write that until repeats after the restart names the
  // same message each time.
  const write = (text: string) => ask('tamber:input:enqueue', sessionId, { clientId: text, text }, {})
  const written = async () => JSON.stringify(await ask('local-db:messages:list', sessionId, { limit: 100 }))
  await write('Grace asks about moss')
  expect(await written()).toContain('Grace asks about moss')
  // Taking part in one task gives no right to list the computer's other sessions.
  await expect(ask('local-db:sessions:list', 50, 'all')).rejects.toThrow('PERMISSION_DENIED')

  await restartRelay()
  // The first attempts may fail until the phone is connected again, so the write is repeated.
  await until(() => write('And about ferns'))
  expect(await written()).toContain('And about ferns')

  await endSharing()
  // The phone learns of the end only by its connection, some time after the request has been
  // answered; hence the wait before the list is read.
  await until(() => expect(revokedDevicesStore.has(peer)).toBe(true))
  expect(await api.list()).toHaveLength(0)
})

test('a guest’s photo reaches the computer, and comes back to whoever takes part', async () => {
  const { ask, join, peer, deviceId } = await startGuest()
  const sessionId = await join()
  const photo = randomBytes(300_000)
  // subarray stops at the end of the data: 65,536 bytes asked for at 262,144 give the remaining
  // 37,856.
  const read = async (position: number, length: number) => photo.subarray(position, position + length)
  const upload = { deviceId: peer, size: photo.length, contentType: 'image/png', read }
  const { key = '', sha256: digest = '' } = (await tryUploadEncryptedMobileMedia(upload)) ?? {}
  const sent = { ossKey: key, size: photo.length, sha256: digest, mimeType: 'image/png', originalName: 'fern.png' }
  const file = { path: buildLegacyAttachmentOssRef(sent), name: 'fern.png', mimeType: 'image/png' }
  await ask('tamber:input:enqueue', sessionId, { clientId: 'c1', text: 'Look', files: [file] }, {})
  // The computer names the file by the digest the phone got from its upload. The fetch is
  // repeated, as the photo may not have arrived there yet.
  const url = `zephyn-media://blobs/${digest}.png`
  const { ossKey } = await until(() => ask<{ ossKey: string }>('device-link:media:fetch', { url }))
  // The base must be the one the key's media belong to, or the request ends in a scope mismatch
  // before anything is opened.
  const request = { baseUrl: DEVICE_LINK_API_BASE_URL, method: 'POST', body: { key: ossKey }, assertCurrent() {} }
  const enrollment = { deviceId, deviceName: 'Phone', getAccessToken: async () => null }
  const answer = await mobileSkeinMediaRequest('/api/device-link/media/presign-get', request, enrollment)
  const { getUrl } = (answer.handled ? answer.value : {}) as { getUrl: string }
  // getUrl leads to the decrypted copy on the phone, so reading it compares the photo after the
  // whole way there and back.
  expect(photo.equals(await files.readBytes(getUrl))).toBe(true)
})

test('a guest’s file stops where the way to the service has led into the clear, since Android follows each redirection', async () => {
  const { join, peer } = await startGuest()
  await join()
  // The real fetch is kept before the spy takes its place; calling the global one inside the mock
  // would call the mock again without end.
  const { fetch } = globalThis
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, request) => {
    const response = await fetch(url, request)
    const isMedia = String(url).includes('/guest/media')
    // A response's url can't be assigned, so an own property covers it. The answer itself still
    // comes from the relay; only the address it seems to come from is changed to plain http.
    return isMedia ? Object.defineProperty(response, 'url', { value: 'http://10.0.0.9/' }) : response
  })
  onTestFinished(() => void vi.restoreAllMocks())
  const upload = { deviceId: peer, size: 3, contentType: 'image/png', read: async () => randomBytes(3) }
  await expect(tryUploadEncryptedMobileMedia(upload)).rejects.toThrow('Only an encrypted connection')
})

test('a phone has no secret for what others share until it asks one of them', async () => {
  const { join, deviceId } = await startGuest()
  const secret = () => getSecureItem(`${bookKey(deviceId)}.business`)
  // Waits until sharing runs for this very phone. Otherwise a missing secret might only mean that
  // nothing had started yet.
  await until(() => expect(currentSharingState()?.context).toMatchObject({ deviceId }))
  expect(await secret()).toBeNull()
  await join()
  // 43 characters of base64url hold 32 bytes: 256 bits at 6 bits a character, rounded up.
  expect(await secret()).toMatch(/^[\w-]{43}$/)
})

test('memberships that can’t be read cost the cloud’s tasks nothing, and stay as they are', async () => {
  const { api, task, deviceId } = await startGuest()
  const key = bookKey(deviceId)
  // Stopped before the book is overwritten, so that the next call reads the stored text instead of
  // going on with what it has in memory.
  stopMobileSkeinSharing()
  await keyValueStore.setItem(key, '{"version":2,"routes":[{}]}')
  // The list still answers, and the flag tells that tasks may be missing from it. Joining, which
  // would have to write the book, is refused below.
  expect(await api.list()).toMatchObject({ authorityIncomplete: true })
  await expect(api.get(task.sharedTaskId)).rejects.toThrow('not known')
  await expect(api.join(task.invitation, 'Grace')).rejects.toThrow('SKEIN_SHARING_BOOK_UNREADABLE')
  // Compared as text, not parsed: the unreadable book must not be repaired or replaced by an empty
  // one.
  expect(await keyValueStore.getItem(key)).toBe('{"version":2,"routes":[{}]}')
})

test('a task that another device of the guest has joined opens here as well', async () => {
  const { api, ask, join, open, deviceId } = await startGuest()
  const sessionId = await join()
  const key = bookKey(deviceId)
  const { routes } = JSON.parse((await keyValueStore.getItem(key)) ?? '')
  // The state in memory still knows the membership, and would hide whether the origins alone are
  // enough.
  stopMobileSkeinSharing()
  // All that the devices tell each other.
  await keyValueStore.setItem(key, JSON.stringify({ version: 2, routes: [], origins: routes.map(originOf) }))
  // With no routes in the book, the task can only be found by asking the origins. The link below
  // is then opened without joining again.
  expect((await api.list()).map(({ title }) => title)).toContain(TASK)
  await open()
  expect(await ask('local-db:sessions:get', sessionId)).toMatchObject({ id: sessionId })
})
