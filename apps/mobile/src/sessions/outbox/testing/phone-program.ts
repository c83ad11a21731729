/*
 * Reads one task from the environment, brings up a device link to the given origin, queues one
 * input per client id and waits until the outbox is empty. The order of the steps matters: the
 * store is wrapped before the program sets anything up, the account is set before its owner is
 * read, and the session is created before an input for it is queued. The last step prints the
 * number of counted writes and the client ids of the user messages the computer holds, so that
 * whoever started the program can compare both.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { HOST } from 'tamber-shared/channels'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent, setMobileAuthOwner } from '@/auth/auth-owner'
import { EDITION_MANIFEST } from '@/auth/endpoints/builtin-manifests'
import { applyResolvedClientEndpoints } from '@/auth/session-realm'
import { RoutedDeviceLinkClient } from '@/device-link/client/routed-client'
import { DeviceLinkRuntime } from '@/device-link/provider/device-link-runtime'
import { ProviderState } from '@/device-link/provider/provider-state'
import { createRnWebSocket } from '@/device-link/provider/relay-socket'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { createOutboxService } from '../delivery/outbox-service'
import { mobileDurableOutbox } from '../records/mobile-outbox'
import { buildOutboxItem } from '../records/outbox-item'

/**
 * The app's outbox as a program of its own: it accepts a few inputs, delivers them and ends. With `killAt` it kills itself
 * at that write to its disk, as a dead battery would; started again, it goes on from what stands there.
 */
export interface PhoneProgramTask {
  origin: string
  accountId: string
  accessToken: string
  deviceId: string
  computer: string
  sessionId: string
  clientIds: string[]
  /**
   * `write` counts from 1 over `setItem` and `removeItem` together; reads are not counted. With `{
   * write: 3, after: false }` the program dies on entering the third call, before the store gets
   * it; with `after: true` it dies once that call has resolved.
   */
  killAt?: { write: number; after: boolean }
}

const task = JSON.parse(process.env.ZEPHYN_PHONE_TASK ?? '{}') as PhoneProgramTask
const { origin, accountId, accessToken, deviceId, computer, sessionId, clientIds, killAt } = task

let writes = 0
for (const name of ['setItem', 'removeItem'] as const) {
  const write = keyValueStore[name] as (...args: string[]) => Promise<void>
  keyValueStore[name] = async (...args: string[]) => {
    writes += 1
    // Decided before the await, because other calls may raise `writes` while this one is still
    // pending.
    const dies = killAt?.write === writes
    if (dies && !killAt.after) process.kill(process.pid, 'SIGKILL')
    await write(...args)
    if (dies) process.kill(process.pid, 'SIGKILL')
  }
}

applyResolvedClientEndpoints({ ...EDITION_MANIFEST, deviceLinkApiBaseUrl: origin, region: null })
setMobileAuthOwner(accountId)
/**
 * Read only after the account is set, since the runtime is bound to this owner and asks whether it
 * is still current.
 */
const owner = getMobileAuthOwner()
const runtime = new DeviceLinkRuntime({
  state: new ProviderState(),
  owner,
  deviceId,
  deviceName: 'Phone',
  appVersion: '1.0.0',
  isScopeCurrent: () => isMobileAuthOwnerCurrent(owner),
  getAccessToken: async () => accessToken,
  apiFetch: async <Answer>() => ({ devices: [] }) as Answer,
  openRelaySocket: createRnWebSocket,
  createClient: (options) => new RoutedDeviceLinkClient(options),
  isAppActive: () => true,
  readNetwork: async () => ({ type: 'WIFI', isConnected: true, isInternetReachable: true }),
})
runtime.start()
const service = createOutboxService({
  // Built anew at each call, so the service gets the link state of that moment and not the one
  // from startup.
  getLink: () => ({ ...runtime.state.published.get(), ...runtime.operations }),
  getAccessToken: async () => accessToken,
  isForeground: () => true,
  cacheHistory: async () => true,
  intervalMs: 50,
})
runtime.state.published.subscribe(() => service.wake())
while (runtime.state.published.get().status !== 'online') await new Promise((resolve) => void setTimeout(resolve, 5))
await runtime.operations.openLink(computer)
// The same id is the same session, however often it is asked for.
const session = { id: sessionId, agentKind: 'claude-code', workspaceKind: 'dialogue' }
await runtime.operations.invoke(computer, HOST.createSession.channel, [session])

await mobileDurableOutbox.ready()
for (const clientId of clientIds) {
  // What an earlier run has accepted is not said again; the row may be older than its mark.
  const mark = join(process.env.ZEPHYN_STATE_DIR ?? '', `accepted-${clientId}`)
  // A run that died after the add but before the mark is recognised by its row; one whose row was
  // delivered and removed is recognised by the mark.
  const isHeld = mobileDurableOutbox.getSnapshot().some((record) => record.item.clientId === clientId)
  if (!isHeld && !existsSync(mark)) {
    const item = buildOutboxItem({
      clientId,
      sessionId,
      text: 'fail',
      permissionModeAtSend: 'default',
      readyAttachments: [],
      claimedUploads: [],
    })
    const place = { version: 1, accountId: owner.accountKey, deviceId: computer } as const
    await mobileDurableOutbox.add({ ...place, item, uploads: [], state: 'queued', createdAt: Date.now() })
  }
  // Written for rows already held as well. Otherwise a later run would find neither row nor mark
  // once the row is delivered, and would queue the same input twice.
  writeFileSync(mark, '')
}
// The snapshot covers the whole outbox, so rows left by an earlier run are waited for too.
while (mobileDurableOutbox.getSnapshot().length > 0) await new Promise((resolve) => void setTimeout(resolve, 10))

const rows = await runtime.operations.invoke<{ role: string; clientId: string }[]>(computer, 'local-db:messages:list', [
  sessionId,
  { limit: 100 },
])
const said = rows.filter(({ role }) => role === 'user').map(({ clientId }) => clientId)
console.log(JSON.stringify({ writes, said: said.reverse() }))
// Nothing here stops the runtime or the service, so the process is ended outright instead of
// waiting for their timers and sockets.
process.exit(0)
