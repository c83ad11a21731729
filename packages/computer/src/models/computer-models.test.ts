/*
 * Runs ComputerModels against an HTTP server on a free port, a temporary folder and a store in
 * memory. Each test calls start for a computer with a sped-up clock; where answers come over the
 * network or from a changed file, it polls the names of the connected models until they fit. State
 * and service are shared by all tests, while the home folder and the HTTP server are made anew for
 * each.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { resolveStoredModelEntry } from 'model-providers/stored-model'
import { unifiedModelEntries } from 'model-providers/unified-entries'
import { AGENT_KINDS } from 'tamber-shared/agent-kind'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CATALOG_TROUBLES, createModelService } from '../../../sandbox/src/cloud/model-service.ts'
import { createAccounts } from '../../../sandbox/src/cloud/sign-in/accounts.ts'
import { startModelServer } from '../../../sandbox/src/model-server.ts'
import { type HttpServer, startHttpServer } from '../../../sandbox/src/server/http-server.ts'
import { Router } from '../../../sandbox/src/server/router.ts'
import { openState } from '../../../sandbox/src/state.ts'
import { nodeDisk } from '../node/node-disk.ts'
import { SqlStore } from '../node/sql-store.ts'
import { seedOwnProviders } from '../seeds/own-providers.ts'
import type { HostModelService, HostOptions } from '../types.ts'
import { ComputerModels } from './computer-models.ts'
import { ownProviderFile, writeOwnProviders } from './own-provider-file.ts'

/**
 * Divides every delay: the 30 seconds between two rounds of questions to own servers become 600
 * ms, the hourly refresh 72 seconds.
 */
const SPEED = 50
/** On a busy machine, too. */
const SOON = { timeout: 20_000 }
/**
 * Gives the same secret for the same text, so a test can work out a key and look for it in what
 * phones get.
 */
const secretOf = (text: string) => Buffer.from(text).toString('base64url')

let home: string
let server: HttpServer
const state = openState(':memory:')
const service = createModelService(createAccounts(state), secretOf)
const started: ComputerModels[] = []
const log = vi.fn()

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'zephyn-models-'))
  log.mockClear()
  const router = new Router()
  router.add(service.routes)
  server = await startHttpServer({ port: 0, router, onUpgrade: (_, socket) => socket.destroy() })
})
afterEach(async () => {
  // Stopped before server and folder go, or timers and file watchers would outlive their test;
  // splice also empties the list for the next one.
  for (const models of started.splice(0)) models.stop()
  await server.close()
  rmSync(home, { recursive: true })
})

/** A computer that has just been switched on; with the same id it is the same computer again. */
function start(deviceId: string, { accountId = 'ada', isOnline = true } = {}) {
  const push = vi.fn()
  // The computer keeps this very object, so a test can change patienceMs on it later. Offline
  // still means a service, only one whose address gives no answer.
  const modelService: HostModelService = {
    origin: isOnline ? `http://localhost:${server.port}` : 'http://localhost:9',
    authorization: service.credentialOf(accountId),
    log,
  }
  // Without isFirst and neighbours, this computer counts as the first and only one.
  const options = {
    workFolder: home,
    machine: { disk: nodeDisk },
    clock: {
      setTimeout: (callback: () => void, ms: number) => ({ id: setTimeout(callback, ms / SPEED) }),
      clearTimeout: ({ id }: { id: NodeJS.Timeout }) => clearTimeout(id),
    },
    modelService,
  } as unknown as HostOptions
  const models = new ComputerModels(options, new SqlStore(state, deviceId, Date.now), push)
  started.push(models)
  models.start()
  const namesFor = (agent: string) =>
    models.directory().providers.flatMap(({ connected, models: own }) => (connected ? (own[agent] ?? []) : []))
  const names = () => AGENT_KINDS.flatMap(namesFor).map(({ name }) => name)
  return { models, modelService, push, names, namesFor }
}

test('a first start without the cloud offers models for all agents', () => {
  const { models } = start('first', { isOnline: false })
  // Nothing has been awaited since start, so these defaults come from the bundled catalogue.
  expect(AGENT_KINDS.map((agent) => models.newTaskDefault(agent)?.model.id)).toEqual([
    'sonnet-5',
    'gpt-6-codex',
    'chatgpt/gpt-6',
  ])
})

test('a new catalogue is told to phones; none that is worse changes anything, not even at the next start', async () => {
  const { models, modelService, push, names } = start('desk')
  await expect.poll(names, SOON).toContain('Zephyr 2')
  // Pushes from the start itself must not count below.
  push.mockClear()
  service.publish({ id: 'gpt-7', name: 'GPT-7' })
  await models.refresh()
  // refresh compares twice, after the catalogue and after the account's lists; only the comparison
  // that finds a difference pushes.
  expect(push).toHaveBeenCalledExactlyOnceWith('tamber:provider:changed', {})
  const known = names()
  expect(known).toContain('GPT-7')
  for (const trouble of CATALOG_TROUBLES) {
    // These two troubles are given 300 ms to keep the test short; the others keep the full 15
    // seconds.
    modelService.patienceMs = trouble === 'endless' || trouble === 'silent' ? 300 : 15_000
    service.setTrouble(trouble)
    await models.refresh()
    expect(names(), trouble).toEqual(known)
  }
  expect(push).toHaveBeenCalledTimes(1)
  modelService.patienceMs = 15_000
  service.setTrouble('damaged')
  await models.refresh()
  // CatalogUpdates remembers its complaints until a catalogue is accepted, so a repeated fault
  // leaves a single line.
  expect(log.mock.calls.filter(([line]) => line.includes('JSON'))).toHaveLength(1)
  // Offline, only the store can supply what the bundled catalogue lacks, so equal names show that
  // it was kept.
  const next = start('desk', { isOnline: false })
  await expect.poll(next.names, SOON).toEqual(known)
})

test('an address in the file is enough; when its server stops, only its own models go', async () => {
  const { names, namesFor, push, models } = start('lab')
  await expect.poll(names, SOON).toContain('Zephyr 2')
  const others = names()
  const desk = await startModelServer([{ id: 'moss-3', contextWindow: 65_536 }])
  // The first entry gives no models, so its server is asked; the second lists its own and is not
  // asked.
  writeOwnProviders(nodeDisk, home, [
    { address: desk.address, key: 'sk-moss', headers: { 'x-key': 'sk-header' } },
    { address: 'https://models.example.com/v1?key=sk-address', models: [{ id: 'fern', name: 'Fern' }] },
  ])
  await expect.poll(names, SOON).toContain('moss-3')
  // This number stands only in the server's answer, not in the file.
  expect(namesFor('pi').find(({ id }) => id === 'moss-3')?.contextWindow).toBe(65_536)
  expect(push).toHaveBeenCalledWith('tamber:provider:changed', {})
  // Key, header and address each carry a secret that begins with sk-, so one pattern covers all
  // three.
  expect(JSON.stringify([models.directory(), models.capabilities('pi'), models.prices])).not.toMatch(/sk-/)
  // A broken file leaves the last good entries in force, so moss-3 must go because its server
  // stops, not because of this write.
  writeFileSync(ownProviderFile(home), '{"providers": [')
  await desk.close()
  // Fern never shows up among the names: its entry has neither a key nor a loopback address, so it
  // isn't connected.
  await expect.poll(names, SOON).toEqual(others)
})

test('an organisation’s models are there as long as its key is good, and the key stays here', async () => {
  const { models, names } = start('observatory', { accountId: 'grace-org-aurora' })
  await expect.poll(names, SOON).toContain('Starfinder 2')
  expect(JSON.stringify([models.directory(), models.capabilities('pi'), models.prices])).not.toContain(
    secretOf('models of org-aurora'),
  )
  service.revokeKeys('org-aurora')
  await models.refresh()
  expect(names()).not.toContain('Starfinder 2')
})

test('two ids of one model are one row, and a star under either finds it', () => {
  // Written before the first call of directory, which opens and reads the file at once, so no
  // polling is needed.
  seedOwnProviders({ machine: { disk: nodeDisk } as never, workFolder: home })
  const { models } = start('stars', { isOnline: false })
  const entries = unifiedModelEntries({ providers: models.directory().providers, aliasPreferences: () => undefined })
  const rowOf = (providerId: string, modelId: string) => resolveStoredModelEntry(entries, providerId, modelId)
  // toBe compares identity: both ids must lead to the very same entry, not to two equal ones.
  expect(rowOf('xai', 'grok-4')).toBe(rowOf('xai', 'xai/grok-4'))
  expect(rowOf('deepseek', 'deepseek-flash')).toMatchObject({ displayName: 'DeepSeek Flash' })
  expect(rowOf('deepseek', 'deepseek-flash')).toBe(rowOf('deepseek', 'deepseek-v4-flash'))
})
