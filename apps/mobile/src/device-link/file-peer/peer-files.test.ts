import { createHash } from 'node:crypto'
import { truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createHost } from 'computer/create-host'
import { createRtcPeer } from 'computer/node/rtc-peer'
import { expect, onTestFinished, test, vi } from 'vitest'
import { EDITION_MANIFEST } from '@/auth/endpoints/builtin-manifests'
import { applyResolvedClientEndpoints } from '@/auth/session-realm'
import { files } from '@/platform/files/files'
import { createSandboxControl } from '../../../../../packages/sandbox/src/control-client.ts'
import { startSandbox } from '../../../../../packages/sandbox/src/sandbox.ts'
import { createMediaObjects } from '../media/media-objects'
import { createPeerFileCache } from '../media/peer-file-cache'
import { canMobilePeerUpload, tryMobilePeerFile, tryMobilePeerInvoke, tryMobilePeerUpload } from '../media/peer-hooks'
import { peerMediaUri } from '../media/peer-media'
import type { RemoteMediaResult } from '../media/remote-media'
import { takeRemoteFile } from '../media/take-remote-file'
import { startNewPhone } from '../provider/testing/start-phone'
import { FILE_PEER_PAGE } from './page/file-peer.page.generated'
import { PeerFiles } from './peer-files'

const hashOf = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')
const pattern = (size: number) => Buffer.alloc(size, createHash('sha512').update('zephyn').digest())

/** A constructor may return another object than its own. */
function NodePeer(configuration: RTCConfiguration) {
  return createRtcPeer(configuration)
}

/** The page's own program, with the peer connections of Node. */
function runPage(peerFiles: PeerFiles): void {
  const hostPage = {
    onmessage: null as ((text: string) => void) | null,
    post: (text: string) => {
      const message = JSON.parse(text)
      if (message.type !== 'ready') setImmediate(() => peerFiles.receive(message))
    },
  }
  new Function('hostPage', 'RTCPeerConnection', FILE_PEER_PAGE)(hostPage, NodePeer)
  const detach = peerFiles.attach((text) => void setImmediate(() => hostPage.onmessage?.(text)))
  onTestFinished(detach)
}

async function start() {
  const sandbox = await startSandbox({ port: 0, password: 'test', createHost })
  onTestFinished(() => sandbox.close())
  const control = createSandboxControl(sandbox.origin)
  applyResolvedClientEndpoints({ ...EDITION_MANIFEST, deviceLinkApiBaseUrl: sandbox.origin, region: null })
  const { runtime, computer } = await startNewPhone(sandbox.origin, control)
  onTestFinished(() => runtime.stop())
  const { invoke, openLink } = runtime.operations
  await openLink(computer)
  const calls: string[] = []
  const peerFiles = new PeerFiles({
    invoke(deviceId, channel, args) {
      calls.push((args[0] as { action: string }).action)
      return invoke(deviceId, channel, args)
    },
    iceServers: async () => [],
    openCache: () => createPeerFileCache('test'),
    isForeground: () => true,
  })
  runPage(peerFiles)
  const folder = (await control.computers()).find(({ deviceId }) => deviceId === computer)?.workFolder as string
  const fileOf = (name: string) => ({
    path: join(folder, name),
    url: `zqt-file://open?path=${encodeURIComponent(join(folder, name))}`,
  })
  return { computer, fileOf, calls }
}

test('a file comes whole, a second time from the phone, and one that shrinks on the way is not kept', async () => {
  const { computer, fileOf, calls } = await start()
  const content = pattern(24_000_001)
  const { path, url } = fileOf('film.mp4')
  await writeFile(path, content)
  const description = { size: content.length, mimeType: 'video/mp4', version: hashOf(content) }
  const progress = vi.fn()
  const read = () => tryMobilePeerFile(computer, url, undefined, 1, description, progress)

  const first = await read()
  expect(first).toMatchObject({ ...description, ossKey: '' })
  const uri = first && peerMediaUri(first)
  const objects = createMediaObjects(() => Promise.reject(new Error('nothing lies in the cloud')))
  const taken = `${files.cacheDirectory}taken.mp4`
  await takeRemoteFile(first as RemoteMediaResult, taken, objects)
  expect(hashOf(await files.readBytes(taken))).toBe(description.version)
  expect(progress).toHaveBeenLastCalledWith(content.length, content.length)
  await vi.waitFor(async () => expect(await files.info(uri as string)).toBeNull())
  expect(await read()).toMatchObject(description)
  expect(calls).toEqual(['offer', 'open'])

  const shrinking = fileOf('log.txt')
  await writeFile(shrinking.path, content)
  const shrink = vi.fn(() => void truncate(shrinking.path, 1_000_000))
  const half = tryMobilePeerFile(computer, shrinking.url, undefined, 2, description, shrink)
  await expect(half).rejects.toMatchObject({ code: 'FILE_PEER_CHANGED' })
  const staged = await files.list(`${files.cacheDirectory}peer-staged`)
  expect(staged).toHaveLength(1)
})

test('an attachment goes to the computer itself, and small reads take the same way', async () => {
  const { computer, fileOf, calls } = await start()
  const content = pattern(2_500_000)
  const uri = `${files.cacheDirectory}picture.png`
  await files.writeBytes(uri, content)
  const file = { size: content.length, sha256: hashOf(content), mimeType: 'image/png', originalName: 'picture.png' }
  expect(await canMobilePeerUpload(computer, file.size)).toBe(true)
  expect(await tryMobilePeerInvoke(computer, 'file-browser:remote-op', [{ op: 'listDir' }])).toBeNull()
  expect(await tryMobilePeerUpload(computer, uri, file)).toMatch(/^zephyn-peer-attach:\/\//)
  expect(calls).toEqual(['offer'])
  const workdir = fileOf('.').path
  const listing = await tryMobilePeerInvoke(computer, 'file-browser:remote-op', [
    { op: 'listDir', workdir, relPath: '' },
  ])
  expect(listing).toMatchObject({ ok: true, result: expect.any(Array) })

  const [kept, other] = [fileOf('kept.txt'), fileOf('other.txt')]
  for (const { path } of [kept, other]) await writeFile(path, content)
  const description = { size: content.length, mimeType: 'text/plain', version: hashOf(content) }
  const read = ({ url }: typeof kept) => tryMobilePeerFile(computer, url, undefined, 1, description)
  expect(await read(kept)).toMatchObject(description)

  // One that has changed since it was described is refused by the computer: other roads are tried then.
  expect(await tryMobilePeerUpload(computer, uri, { ...file, sha256: hashOf(new Uint8Array(1)) })).toBeNull()
  expect(await canMobilePeerUpload(computer, file.size)).toBe(false)
  expect([await read(kept), await read(other)]).toEqual([expect.objectContaining(description), null])
})
