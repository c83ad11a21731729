/*
 * Tests PeerFiles through the same hooks that the app calls. Two tests run the generated page
 * program with Node's peer connections against a sandbox computer; the other two script the page
 * and the computer and move a manual clock. `attach` installs the hooks, and each setup registers
 * its detach with the test runner so that they do not outlive the test.
 */
import { createHash, randomUUID } from 'node:crypto'
import { truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createHost } from 'computer/create-host'
import { createRtcPeer } from 'computer/node/rtc-peer'
import { expect, onTestFinished, test, vi } from 'vitest'
import { EDITION_MANIFEST } from '@/auth/endpoints/builtin-manifests'
import { applyResolvedClientEndpoints } from '@/auth/session-realm'
import { ManualClock } from '@/lib/manual-clock'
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
/**
 * Repeats the 64 bytes of one digest up to the size, so the content and its hash are the same in
 * every run.
 */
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
      // 'ready' is dropped because the test attaches right after the program has run. The other
      // messages come in a later turn, as between two processes, so neither side is entered again
      // in the middle of a call.
      if (message.type !== 'ready') setImmediate(() => peerFiles.receive(message))
    },
  }
  // The program runs as a function body, and the two parameter names stand in for the globals that
  // it expects in a page.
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
      // Records only what goes through the relay. What travels on the peer connection or comes
      // from the cache leaves no entry, and the expectations on `calls` rest on that.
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
  // An odd number, so the last piece cannot be a full one for any even piece size. It stays below
  // the size from which FileTurns counts a file as long.
  const content = pattern(24_000_001)
  const { path, url } = fileOf('film.mp4')
  await writeFile(path, content)
  const description = { size: content.length, mimeType: 'video/mp4', version: hashOf(content) }
  const progress = vi.fn()
  const read = () => tryMobilePeerFile(computer, url, undefined, 1, description, progress)

  const first = await read()
  expect(first).toMatchObject({ ...description, ossKey: '' })
  const uri = first && peerMediaUri(first)
  // Any use of the cloud rejects, so the file can only be taken from the copy on the phone.
  const objects = createMediaObjects(() => Promise.reject(new Error('nothing lies in the cloud')))
  const taken = `${files.cacheDirectory}taken.mp4`
  await takeRemoteFile(first as RemoteMediaResult, taken, objects)
  expect(hashOf(await files.readBytes(taken))).toBe(description.version)
  expect(progress).toHaveBeenLastCalledWith(content.length, content.length)
  // Once the staged copy is gone, the second read cannot be served from it and has to come from
  // the cache.
  await vi.waitFor(async () => expect(await files.info(uri as string)).toBeNull())
  expect(await read()).toMatchObject(description)
  // One offer and one open for two reads: the second asked the computer for nothing.
  expect(calls).toEqual(['offer', 'open'])

  const shrinking = fileOf('log.txt')
  await writeFile(shrinking.path, content)
  // Cuts the file at the first progress report, so the 24,000,001 bytes that were described can no
  // longer all arrive.
  const shrink = vi.fn(() => void truncate(shrinking.path, 1_000_000))
  const half = tryMobilePeerFile(computer, shrinking.url, undefined, 2, description, shrink)
  // This code tells a changed file from a broken way; the latter would put the computer on
  // cooldown.
  await expect(half).rejects.toMatchObject({ code: 'FILE_PEER_CHANGED' })
  const staged = await files.list(`${files.cacheDirectory}peer-staged`)
  // The first copy was taken and the second read's was not. That one remains, and nothing of the
  // broken transfer does.
  expect(staged).toHaveLength(1)
})

test('an attachment goes to the computer itself, and small reads take the same way', async () => {
  const { computer, fileOf, calls } = await start()
  const content = pattern(2_500_000)
  const uri = `${files.cacheDirectory}picture.png`
  await files.writeBytes(uri, content)
  const file = { size: content.length, sha256: hashOf(content), mimeType: 'image/png', originalName: 'picture.png' }
  expect(await canMobilePeerUpload(computer, file.size)).toBe(true)
  // Null because no connection is open yet, and a small read does not open one. The upload below
  // does.
  expect(await tryMobilePeerInvoke(computer, 'file-browser:remote-op', [{ op: 'listDir' }])).toBeNull()
  expect(await tryMobilePeerUpload(computer, uri, file)).toMatch(/^zephyn-peer-attach:\/\//)
  // Begin, writes and finish went over the peer connection; only the offer needed the relay.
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
  // The refused upload has put the computer on cooldown, so the probe says no.
  expect(await canMobilePeerUpload(computer, file.size)).toBe(false)
  // The cache is asked before the cooldown matters, so the file read earlier still comes. The
  // other one would need a connection and gives null.
  expect([await read(kept), await read(other)]).toEqual([expect.objectContaining(description), null])
})

/** A page that answers everything at once, but brings files only as the test says. */
function startScriptedPage() {
  const clock = new ManualClock()
  const ticket = randomUUID()
  const peerFiles = new PeerFiles({
    async invoke(_computer, _channel, [request]) {
      const { action, url } = request as { action: string; url: string }
      // Plays the computer's side of the relay. Whatever is not an offer is taken as an open, and
      // the size is read from the url: 'size=3' gives 3.
      if (action === 'offer') return { sdp: 'answer', connection: 'there', attachments: true }
      return { ticket, size: Number(url.split('size=')[1]), mimeType: 'text/plain' }
    },
    iceServers: async () => [],
    openCache: async () => null,
    isForeground: () => true,
    clock,
  })
  const asked: { id: string; action?: string; args: string[] }[] = []
  const reply = (id: string, result: string) => peerFiles.receive({ type: 'reply', id, ok: true, result })
  const detach = peerFiles.attach((text) => {
    const command = JSON.parse(text)
    asked.push(command)
    // A receive stays open until the test replies. Everything else is answered in a microtask,
    // write replies too, but their ids belong to no pending command and are ignored.
    if (command.action !== 'receive') queueMicrotask(() => reply(command.id, '{"ok":true,"result":[]}'))
  })
  onTestFinished(detach)
  const find = (action: string) => asked.find((command) => command.action === action)
  const read = (size: number) =>
    tryMobilePeerFile('computer', `zqt-file://open?size=${size}`, undefined, 1, { size, mimeType: 'text/plain' })
  return { clock, peerFiles, asked, reply, detach, find, read }
}

test('a small read beside a long file does not end the connection of both', async () => {
  const { clock, peerFiles, asked, reply, find, read } = startScriptedPage()
  const file = read(3)
  await vi.waitFor(() => expect(find('receive')).toBeDefined())
  const receive = find('receive')
  // Goes over the same connection while the file is still coming. Its end must not start the idle
  // countdown.
  expect(await tryMobilePeerInvoke('computer', 'file-browser:remote-op', [{ op: 'listDir' }])).not.toBeNull()
  for (let offset = 0; offset < 3; offset++) {
    // Three steps make 42 seconds with one byte in each. Every accepted write arms the receive's
    // timer anew, so the limit counts from the last byte and not from the start.
    await clock.advance(14_000)
    peerFiles.receive({ type: 'write', id: `${offset}`, args: [receive?.args[0], offset, 'YQ=='] })
    await vi.waitFor(() => expect(asked.at(-1)).toMatchObject({ type: 'writeReply', id: `${offset}`, ok: true }))
  }
  expect(find('close')).toBeUndefined()
  reply(receive?.id as string, '3')
  expect(await file).toMatchObject({ size: 3 })
})

test('while a film comes, photos take another road', async () => {
  const { detach, find, read } = startScriptedPage()
  // Above 33,554,432 bytes, so it counts as long from the moment it asks for its turn.
  const film = read(40_000_000)
  const photo = { size: 1_000_000, sha256: 'a'.repeat(64), mimeType: 'image/png', originalName: 'a.png' }
  // Held up at once, even before the film's receive has begun; with no cache there is nothing else
  // to give.
  expect(await read(photo.size)).toBeNull()
  await vi.waitFor(() => expect(find('receive')).toBeDefined())
  // Refused before the file is opened, so the path need not exist.
  expect(await tryMobilePeerUpload('computer', 'file:///a.png', photo)).toBeNull()
  // Takes the page away in the middle of the receive, so the film ends as cancelled and not as a
  // fault of the way.
  detach()
  await expect(film).rejects.toMatchObject({ code: 'FILE_PEER_CANCELLED' })
})
