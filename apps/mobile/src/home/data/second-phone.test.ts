/*
 * Starts a sandbox, connects a new phone to it, changes a project order, a project name and a
 * task's tags on the host, and waits until they show in the phone's own stores. The endpoints are
 * pointed at the sandbox and the session mirror is connected before the phone starts. The home is
 * refreshed once, ahead of the changes, so what comes later has to arrive through what the phone
 * follows.
 */
import { createHost } from 'computer/create-host'
import type { SessionRecord } from 'tamber-shared/records'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { EDITION_MANIFEST } from '@/auth/endpoints/builtin-manifests'
import { applyResolvedClientEndpoints } from '@/auth/session-realm'
import { remoteProjectAliasesSnapshot } from '@/device-link/provider/remote-project-aliases'
import { connectSessionMirror } from '@/device-link/provider/session-mirror'
import { startNewPhone } from '@/device-link/provider/testing/start-phone'
import { resolveProjectAliasForSessions } from '@/labels/projects/project-alias-lookup'
import { createStore } from '@/lib/store'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { createSandboxControl, type SandboxControl } from '../../../../../packages/sandbox/src/control-client.ts'
import { type Sandbox, startSandbox } from '../../../../../packages/sandbox/src/sandbox.ts'
import { followHostProjectOrders, hostProjectOrders } from './projects/host-project-orders'
import { INITIAL_HOME_SYNC_STATE } from './sync/home-sync-state'
import { HomeSyncer } from './sync/home-syncer'

let sandbox: Sandbox
let control: SandboxControl

beforeAll(async () => {
  sandbox = await startSandbox({ port: 0, password: 'test', createHost })
  control = createSandboxControl(sandbox.origin)
  applyResolvedClientEndpoints({ ...EDITION_MANIFEST, deviceLinkApiBaseUrl: sandbox.origin, region: null })
  connectSessionMirror(remoteSessionStore)
})
afterAll(() => sandbox.close())

test('project order, project names and tags that were changed elsewhere arrive by themselves', async () => {
  const { runtime, computer } = await startNewPhone(sandbox.origin, control)
  const { invoke } = runtime.operations
  const stopFollowing = followHostProjectOrders()
  const state = createStore(INITIAL_HOME_SYNC_STATE)
  const home = new HomeSyncer({
    link: runtime.operations,
    store: remoteSessionStore,
    state,
    userId: '',
    ownDeviceId: '',
  })
  // Used twice: two waits of up to 10 s each fill the 20 s that the whole test is given.
  const until = (check: () => void) => vi.waitFor(check, { timeout: 10_000, interval: 20 })
  const taskOf = (title: string) => remoteSessionStore.getSessions().find((session) => session.title === title)
  await home.refresh()
  // The first order must be here before it is changed. Otherwise the first read could already hold
  // the change, and the test would pass without any news arriving.
  await until(() => expect(hostProjectOrders.get().has(computer)).toBe(true))
  const task = taskOf('Add a reminder for the basil') as SessionRecord

  // What another phone or the computer's owner does; this phone hears of it from the computer alone.
  const path = String(task.projectDir)
  // The order sent below carries the host's own stamp back, so the stamp has to be fetched first.
  const { ownerStamp } = await invoke<{ ownerStamp: object }>(computer, 'sidebar-settings:get-project-order')
  const order = { ...ownerStamp, manualProjectOrder: [`local:${path}`], projectOrder: 'custom' }
  await invoke(computer, 'sidebar-settings:apply-project-order', [order])
  await control.nameProject(computer, path, 'My garden')
  const attach = { action: 'attach', sessionIds: [task.id], tagIds: ['tag-urgent'] }
  await invoke(computer, 'local-db:task-tags:execute', [attach])

  // Tried again as a whole until the three hold together. The tags are looked up by title on each
  // try, since `task` is the record from before the change.
  await until(() => {
    expect(hostProjectOrders.get().get(computer)).toMatchObject({ manualProjectOrder: [`local:${path}`] })
    expect(resolveProjectAliasForSessions([task], remoteProjectAliasesSnapshot())).toBe('My garden')
    expect(taskOf(task.title)?.tags).toMatchObject([{ name: 'Urgent' }])
  })
  home.dispose()
  stopFollowing()
  runtime.stop()
}, 20_000)
