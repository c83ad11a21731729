/*
 * Runs the recorder, its files and the log against the platform's storage, each test with freshly
 * loaded modules and no stored record or debug files. What was written is read back the way
 * support gets it: the files through one joined copy, the events through the snapshot. The tests
 * cover the user's choice, the removal of content, failed and damaged storage, and the limits of
 * the files.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { LogLevel } from '@/lib/log'

const KEY = 'zephyn.mobile.localDiagnostics.v1'
let diagnostics: typeof import('./local-diagnostics')
let files: typeof import('./debug-files')
let store: typeof import('@/platform/storage/key-value-store').keyValueStore
let log: typeof import('@/lib/log').log

/** The app after a restart. */
async function restart() {
  // The recorder keeps its state in module variables and hydrates once, so only fresh modules read
  // the store again. All handles are taken anew, or a test would talk to the old instances.
  vi.resetModules()
  diagnostics = await import('./local-diagnostics')
  files = await import('./debug-files')
  store = (await import('@/platform/storage/key-value-store')).keyValueStore
  log = (await import('@/lib/log')).log
}
async function readRecords(): Promise<string> {
  const { files: disk } = await import('@/platform/files/files')
  const path = `${disk.cacheDirectory}all.ndjson`
  await files.copyMobileDebugFiles(path)
  return disk.readText(path)
}
beforeEach(async () => {
  await restart()
  await store.removeItem(KEY)
  await files.clearMobileDebugFiles()
})

test('records only while the user wants it', async () => {
  log('warn', 'lifecycle', 'before')
  await diagnostics.setDiagnosticsEnabled(true)
  log('warn', 'lifecycle', 'js stall', { elapsedMs: 3000 })
  await diagnostics.flushDiagnostics()
  expect((await diagnostics.diagnosticSnapshot()).map(({ event }) => event)).toEqual([
    'debug recording enabled',
    'js stall',
  ])
  await diagnostics.setDiagnosticsEnabled(false)
  log('warn', 'lifecycle', 'after')
  await diagnostics.flushDiagnostics()
  const records = await readRecords()
  // The stall was logged before switching off and must survive it.
  expect(records).toContain('js stall')
  expect(records).not.toMatch(/before|after/)
  // What was recorded can still be sent.
  expect(await diagnostics.diagnosticSnapshot()).toHaveLength(2)
  await diagnostics.clearDiagnostics()
  expect(await diagnostics.diagnosticSnapshot()).toEqual([])
  expect(await readRecords()).toBe('')
})

// Each level takes its own route: debug entries reach the files only, the others the events too.
// Hence both are searched.
test.each<[LogLevel, Record<string, unknown>]>([
  ['warn', { item: { body: 'Please water the basil', kind: 'message' } }],
  ['info', { error: 'Unexpected token P, "Please wat"... is not valid JSON: "Please water the basil"' }],
  ['debug', { title: '请给罗勒浇水', authorization: 'Bearer abc.def' }],
])('neither words of people nor secrets are written down (%s)', async (level, data) => {
  await diagnostics.setDiagnosticsEnabled(true)
  log(level, 'lifecycle', 'something odd', data)
  await diagnostics.flushDiagnostics()
  const kept = (await readRecords()) + JSON.stringify(await diagnostics.diagnosticSnapshot())
  // Shows that the entry was kept at all; otherwise the next check would pass on nothing.
  expect(kept).toContain('something odd')
  expect(kept).not.toMatch(/basil|Please wat|罗勒|abc\.def/)
})

test('a choice that was not stored is not taken', async () => {
  // Only the first write fails. No choice was stored before, so recording falls back to off.
  vi.spyOn(store, 'setItem').mockRejectedValueOnce(new Error('disk full'))
  await expect(diagnostics.setDiagnosticsEnabled(true)).rejects.toThrow('disk full')
  expect(diagnostics.diagnosticsEnabled()).toBe(false)
})

test('old events and those of a clock that ran ahead go; a damaged record switches recording off', async () => {
  const day = 24 * 60 * 60_000
  const event = (at: number) => ({ at, event: 'app started', fields: {} })
  const now = Date.now()
  await store.setItem(
    KEY,
    JSON.stringify({ enabled: true, events: [event(now - 8 * day), event(now - day), event(now + day)] }),
  )
  // Eight days is past the limit of seven, and tomorrow lies ahead of the clock; only yesterday's
  // event stays.
  expect((await diagnostics.diagnosticSnapshot()).map(({ at }) => at)).toEqual([now - day])
  expect(diagnostics.diagnosticsEnabled()).toBe(true)
  await restart()
  await store.setItem(KEY, '{"enabled":"yes"}')
  await diagnostics.hydrateDiagnostics()
  expect(diagnostics.diagnosticsEnabled()).toBe(false)
})

test('the files never grow beyond their number and size', async () => {
  const { DEBUG_FILE_BYTES, DEBUG_FILE_COUNT, appendMobileDebugFile } = files
  // Half a file, a line break and the digit of the round: two batches exceed the limit by 4 bytes,
  // so each gets its own file. Ten rounds leave the last eight, 2 to 9.
  const batch = `${'x'.repeat(DEBUG_FILE_BYTES / 2)}\n`
  for (let round = 0; round < DEBUG_FILE_COUNT + 2; round++) await appendMobileDebugFile(`${round}${batch}`)
  const kept = (await readRecords()).split('\n').filter(Boolean)
  expect(kept.map((line) => line[0])).toEqual(['2', '3', '4', '5', '6', '7', '8', '9'])
  await expect(appendMobileDebugFile('x'.repeat(DEBUG_FILE_BYTES + 1))).rejects.toThrow('debug batch too large')
})
