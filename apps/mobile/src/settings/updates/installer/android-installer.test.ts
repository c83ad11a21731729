/*
 * Tests two layers: the download of a package against a local HTTP server that can break off or
 * refuse, and the install controller against a device made of stubs. Shared variables steer the
 * server's next response and record where each request began. The controller tests follow the
 * phase, polling where work goes on after the call has returned.
 */
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { files } from '@/platform/files/files'
import { AndroidInstallController, type AndroidInstallTarget } from './android-installer'
import { type AndroidInstallOperations, DamagedPackageError } from './install-operations'
import { downloadPackage } from './package-downloads'

const SIZE = 100_000
const packageBytes = Buffer.alloc(SIZE, 7)
let server: Server
let origin: string
/** From which byte each request asked. */
let asked: number[]
/**
 * Counted from the start of the package, not of the response; null sends everything.
 */
let breaksAt: number | null
let refusesRest: boolean

beforeEach(async () => {
  asked = []
  breaksAt = null
  refusesRest = false
  // The tests count requests and expect the first to start at byte 0, so nothing may be left from
  // an earlier one.
  await files.remove(`${files.cacheDirectory}zephyn-updates/`)
  server = createServer((request, response) => {
    // 'bytes=40000-' gives 40000; without a Range header it is 0.
    const from = Number(/bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0)
    asked.push(from)
    if (from > 0 && refusesRest) return response.writeHead(416).end()
    response.writeHead(from > 0 ? 206 : 200, { 'content-length': SIZE - from })
    if (breaksAt === null) return response.end(packageBytes.subarray(from))
    // The header announced the full remaining length, so closing early looks like a broken
    // transfer. The 250 ms give the bytes already sent time to arrive.
    response.write(packageBytes.subarray(from, breaksAt), () => setTimeout(() => response.destroy(), 250))
  })
  // Port 0 lets the system pick a free port, which is read back below.
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterEach(() => new Promise((resolve) => void server.close(resolve)))

const download = () => downloadPackage(`${origin}/app.apk`, new AbortController().signal, () => undefined, 'digest')

test('a download that broke off goes on from there, and one that is whole is not repeated', async () => {
  breaksAt = SIZE * 0.4
  await expect(download()).rejects.toThrow()
  breaksAt = null
  const path = await download()
  expect(asked).toEqual([0, SIZE * 0.4])
  expect((await files.readBytes(path)).length).toBe(SIZE)
  // Answered from the stored file: the same path, and still two requests.
  expect(await download()).toBe(path)
  expect(asked).toHaveLength(2)
})

test('what the server no longer has is fetched anew', async () => {
  breaksAt = SIZE * 0.4
  await expect(download()).rejects.toThrow()
  breaksAt = null
  refusesRest = true
  expect((await files.info(await download()))?.size).toBe(SIZE)
  // The refused request from 40000 is followed by one from 0 within the same call.
  expect(asked).toEqual([0, SIZE * 0.4, 0])
})

const target: AndroidInstallTarget = {
  version: '1.1.0',
  installUrl: 'https://u.example/mobile/android/app.apk',
  verification: { sha256: 'a', size: 1, buildNumber: 2 },
}

function device(change: Partial<AndroidInstallOperations> = {}) {
  const operations: AndroidInstallOperations = {
    supported: () => true,
    hasPermission: async () => true,
    requestPermission: async () => undefined,
    download: vi.fn(async () => 'ready.apk'),
    waitForForeground: async () => undefined,
    install: vi.fn(async () => undefined),
    remove: vi.fn(async () => undefined),
    openBrowser: async () => undefined,
    ...change,
  }
  const installer = new AndroidInstallController(operations)
  // The phase is handed out as a function, so that expect.poll reads it anew each time.
  return { installer, operations, phase: () => installer.getSnapshot().phase }
}

test('without a digest nothing is installed: the browser takes over', () => {
  const { installer, phase } = device()
  // Refused before any state is set, so the phase stays 'idle' and the caller can turn elsewhere.
  expect(installer.start({ ...target, verification: undefined }, { confirm: false })).toBe(false)
  expect(phase()).toBe('idle')
})

test('a damaged package is thrown away, and "Retry" loads it anew', async () => {
  const install = vi.fn(async () => undefined).mockRejectedValueOnce(new DamagedPackageError('damaged'))
  const { installer, operations, phase } = device({ install })
  installer.start(target, { confirm: false })
  await expect.poll(phase).toBe('error')
  // The controller removes the file before it shows 'error', so by now the call has been made.
  expect(operations.remove).toHaveBeenCalledWith('ready.apk')
  installer.retry()
  await expect.poll(phase).toBe('ready')
  expect(operations.download).toHaveBeenCalledTimes(2)
})

test('a tap overtakes the download that waits for Wi-Fi', async () => {
  const modes: (boolean | undefined)[] = []
  const download: AndroidInstallOperations['download'] = (_url, signal, _report, _identity, wifiOnly) => {
    modes.push(wifiOnly)
    if (!wifiOnly) return Promise.resolve('ready.apk')
    // Does not settle by itself; only the abort ends it.
    return new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(new Error('cancelled'))))
  }
  const { installer, phase } = device({ download })
  installer.start(target, { confirm: true, automatic: true })
  // The automatic option goes before confirm: loading starts at once and unseen, without an offer.
  expect(installer.getSnapshot()).toMatchObject({ phase: 'downloading', silent: true })
  // The target is the same, but the running load is silent, so start aborts it and loads again
  // without the Wi-Fi limit.
  installer.start(target, { confirm: false })
  await expect.poll(phase).toBe('ready')
  expect(modes).toEqual([true, false])
})

test('permission is asked for in the system, and the update goes on when the user comes back', async () => {
  let isAllowed = false
  // The settings open, and the answer is there before the user has chosen.
  const { installer, operations, phase } = device({ hasPermission: async () => isAllowed })
  installer.start(target, { confirm: true })
  expect(phase()).toBe('offer')
  installer.retry()
  await expect.poll(phase).toBe('permission-required')
  // Leads to the settings; both waits resolve at once with isAllowed still false, hence
  // 'permission-denied'.
  installer.retry()
  await expect.poll(phase).toBe('permission-denied')
  isAllowed = true
  // Both calls pass the first phase check. The one that resumes first moves the phase to
  // 'downloading', so the other finds it changed and stops, which leaves one install.
  await Promise.all([installer.loadOnceAllowed(), installer.loadOnceAllowed()])
  expect(phase()).toBe('ready')
  expect(operations.install).toHaveBeenCalledTimes(1)
})
