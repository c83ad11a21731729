/*
 * Runs the management controller against a fake computer, with a clock that is moved by hand and a
 * variable in place of storage. Each test opens a controller, refreshes it so that the capability
 * and snapshot are known, and may then replace one of the computer's answers. The checks look at
 * the published state, at the operations that were begun and at the id that is kept for later.
 */
import type {
  InstalledPlugin,
  PluginManagementDetail,
  PluginManagementReceipt,
  PluginOperationPhase,
} from 'tamber-shared/plugin-records/management'
import { expect, test } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import { type PluginManagementClient, PluginManagementRequestError } from './management-client'
import { createPluginManagementController } from './management-controller'

/**
 * Holds just the fields these tests need. With the source type 'server' the controller compares
 * release ids and doesn't look at manifests.
 */
const DETAIL = { pluginId: 'notes', wispId: 'notes', releaseId: 'r1', sourceType: 'server' } as PluginManagementDetail

/** A computer whose answers the test decides. */
function openController({ unfinished = null as string | null, wisps = [] as InstalledPlugin[] } = {}) {
  // Filled before the computer answers, so an operation whose begin fails or never returns is
  // counted too.
  const begun: string[] = []
  // Plays the part of storage that outlives a controller. An id put in at the start looks like an
  // operation left over from an earlier one.
  const kept = { operationId: unfinished }
  const clock = new ManualClock()
  const receipt = (operationId: string, phase: PluginOperationPhase) =>
    ({ operationId, phase }) as PluginManagementReceipt
  // The client looks these up at each call, so a test can swap an answer after the controller has
  // been built.
  const computer = {
    begin: async (operationId: string) => receipt(operationId, 'running'),
    operation: async (operationId: string) => receipt(operationId, 'succeeded'),
    release: DETAIL,
  }
  const client = {
    isCurrent: () => true,
    capability: async () => 'supported',
    snapshot: async () => ({ wisps, uiCapabilityApproval: true }),
    detail: async () => computer.release,
    async begin({ operationId }: { operationId: string }) {
      begun.push(operationId)
      return await computer.begin(operationId)
    },
    operation: (operationId: string) => computer.operation(operationId),
  } as unknown as PluginManagementClient
  // The id is made before begin adds to the list, so the first operation sees length 0 and is
  // called 'operation 1'.
  const controller = createPluginManagementController(client, {
    ...{ online: true, clock, createOperationId: () => `operation ${begun.length + 1}` },
    unfinished: {
      read: async () => kept.operationId,
      keep(operationId) {
        kept.operationId = operationId
      },
    },
  })
  return { controller, computer, begun, kept, clock }
}

// The second install of the pair finds `busy` set, because the first sets it before its first
// await. The later one finds the outcome 'running'. Moving the clock fires the poll, whose final
// receipt also clears the kept id.
test('a second tap starts nothing, and the end is heard of', async () => {
  const { controller, begun, kept, clock } = openController()
  await controller.refresh()
  await Promise.all([controller.install(DETAIL), controller.install(DETAIL)])
  await controller.install(DETAIL)
  expect(begun).toEqual(['operation 1'])
  expect(controller.getState().outcome).toBe('running')
  expect(kept.operationId).toBe('operation 1')
  await clock.advance(60_000)
  expect(controller.getState().outcome).toBe('succeeded')
  expect(kept.operationId).toBeNull()
})

test('what got lost on the way may be done: nothing begins before that is known', async () => {
  const { controller, computer, begun } = openController()
  await controller.refresh()
  // True marks the request as perhaps carried out, which makes the outcome 'unknown' instead of
  // 'failed' and blocks the next install.
  computer.begin = () => Promise.reject(new PluginManagementRequestError('CONNECTION_LOST', true))
  await controller.install(DETAIL)
  expect(controller.getState().outcome).toBe('unknown')
  await controller.install(DETAIL)
  expect(begun).toHaveLength(1)
  await controller.reconcile()
  expect(controller.getState().outcome).toBe('succeeded')
})

test('a computer that never heard of an operation has not done it', async () => {
  const { controller, computer, kept } = openController()
  await controller.refresh()
  // Never settles, so only loseConnection can end the wait.
  computer.begin = () => new Promise(() => undefined)
  void controller.install(DETAIL)
  // Lets the detail and snapshot reads finish first. Before an operation id exists, loseConnection
  // would change nothing.
  await settle()
  controller.loseConnection()
  expect(controller.getState()).toMatchObject({ outcome: 'unknown', busy: false })
  computer.operation = () => Promise.reject(new PluginManagementRequestError('NOT_FOUND'))
  await controller.reconcile()
  expect(controller.getState().outcome).toBe('failed')
  expect(kept.operationId).toBeNull()
})

test('an operation that was under way is taken up by whoever comes next', async () => {
  const { controller, computer } = openController({ unfinished: 'from before' })
  computer.operation = async (operationId) => ({ operationId, phase: 'confirmation' }) as PluginManagementReceipt
  await controller.refresh()
  // The refresh doesn't wait for the leftover operation to be looked up, so the pending promises
  // need another turn.
  await settle()
  expect(controller.getState()).toMatchObject({ operationId: 'from before', outcome: 'confirmation' })
})

test('another release than the one that was read about is not installed', async () => {
  const { controller, computer, begun } = openController()
  await controller.refresh()
  // Changed after the user's copy was read. The controller reads the detail again, sees 'r2'
  // against 'r1' and stops before an id is made, so nothing is begun.
  computer.release = { ...DETAIL, releaseId: 'r2' }
  await controller.install(DETAIL)
  expect(controller.getState()).toMatchObject({ outcome: 'failed', errorCode: 'PLUGIN_RELEASE_CHANGED' })
  expect(begun).toEqual([])
})
