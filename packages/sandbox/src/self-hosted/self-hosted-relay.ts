import { randomUUID } from 'node:crypto'
import { systemClock } from 'tamber-shared/clock'
import { createRelaySigningKey } from 'tamber-shared/own-relay/relay-certificates'
import { RelayFrameAuthenticator } from 'tamber-shared/own-relay/relay-frame-authenticator'
import { RELAY_SOCKET_PATH } from 'tamber-shared/protocol'
import { deviceDirectoryRoutes } from '../cloud/device-directory.ts'
import { createDevices, type Devices } from '../cloud/devices.ts'
import { addObjectRoutes } from '../cloud/object-routes.ts'
import { createObjectStore } from '../cloud/object-store.ts'
import { type ComputerOptions, createComputers } from '../computers.ts'
import { createFrameFaults } from '../faults/frame-faults.ts'
import { createHostObjects } from '../host-services.ts'
import { createRelay } from '../relay/relay.ts'
import { createRelaySockets } from '../relay/relay-sockets.ts'
import { chooseFolders, type Sandbox } from '../sandbox.ts'
import { refuseUpgrade, startHttpServer } from '../server/http-server.ts'
import type { RequestContext } from '../server/router.ts'
import { Router } from '../server/router.ts'
import { openState } from '../state.ts'
import { createMembers } from './members.ts'
import { pairingRoutes } from './pairing.ts'
import { relayCrypto } from './relay-crypto.ts'
import { createSignedHostLink } from './signed-host-link.ts'

export interface SelfHostedRelayOptions {
  port: number
  /** The account whose devices may join. */
  accountId: string
  name?: string
  /** Names of the owner's computers that are reached through this relay. */
  computers?: string[]
  stateFile?: string
  workFolder?: string
  createHost: ComputerOptions['createHost']
  print?: (line: string) => void
}

/** A relay as somebody runs it at home: it knows no accounts and no tokens, only devices that its owner let in. */
export async function startSelfHostedRelay(options: SelfHostedRelayOptions): Promise<Sandbox> {
  const { accountId, name = 'Home relay', print = () => {} } = options
  const clock = systemClock
  const state = openState(options.stateFile ?? ':memory:')
  const folders = chooseFolders(options)
  const members = createMembers(state, clock, accountId)
  const known = createDevices(state, clock)
  const devices: Devices = {
    ...known,
    remove(account, deviceId) {
      known.remove(account, deviceId)
      members.dismiss(deviceId)
    },
  }
  const objects = createObjectStore(state, clock, folders.objects)
  const gate = createFrameFaults(clock)
  const relay = createRelay({
    devices,
    gate,
    capabilities: [],
    scopes: { route: () => 'FORBIDDEN' },
    notify: () => 'FORBIDDEN',
  })
  const sockets = createRelaySockets({ connect: relay.connect, authenticate: members.authenticate })
  const computers = createComputers({
    state,
    clock,
    relay,
    devices,
    relayIsThere: () => true,
    services: (account) => ({ objects: createHostObjects(objects, account) }),
    workFolder: folders.work,
    createHost(host) {
      // A new key for each start, as after a computer was set up anew; phones find it in the certificates.
      const key = createRelaySigningKey(relayCrypto)
      const { relayId, ownerPublicKey } = members
      const { deviceId } = host
      const authenticator = new RelayFrameAuthenticator({
        crypto: relayCrypto,
        relayId,
        deviceId,
        seed: key.seed,
        ownerPublicKey,
      })
      members.onChange(() => authenticator.setCertificates(members.certificates()))
      members.admit(deviceId, key, 'owner')
      return options.createHost({ ...host, relay: createSignedHostLink(host.relay, authenticator) })
    },
  })

  const caller = ({ headers }: RequestContext) => {
    const { deviceId } = members.authenticate(headers.authorization)
    return { account: { id: accountId }, deviceId }
  }
  const router = new Router()
  const secret = randomUUID()
  router.add(pairingRoutes({ members, clock, accountId, name, print }))
  router.add(deviceDirectoryRoutes({ caller }, devices, relay))
  addObjectRoutes(router, {
    identity: { caller, clock },
    objects,
    sign: (text) => Buffer.from(relayCrypto.hmacSha256(Buffer.from(secret), Buffer.from(text))).toString('base64url'),
    sharesTask: () => false,
  })
  const server = await startHttpServer({
    port: options.port,
    router,
    onUpgrade(incoming, socket, head) {
      if (incoming.url?.split('?')[0] === RELAY_SOCKET_PATH) sockets.upgrade(incoming, socket, head)
      else refuseUpgrade(socket, '404 Not Found')
    },
  })
  if (computers.list().length > 0) computers.resume()
  else for (const computer of options.computers ?? []) computers.add({ accountId, name: computer })

  return {
    origin: `http://localhost:${server.port}`,
    async close() {
      await computers.stopAll()
      relay.disconnect(() => true, 1001, 'relay is ending')
      sockets.close()
      await server.close()
      gate.clear()
      state.close()
      folders.removeTemporary()
    },
  }
}
