/*
 * Builds a whole relay in one process, with its state, members, peer network, computers, routes
 * and sockets, and returns a handle that closes it. HTTP callers and relay sockets are both
 * checked against the members, and removing a device also ends its membership. Some parts need the
 * relay's address before the server has one, so they read it late. The computers start last, when
 * the address is known.
 */
import { randomUUID } from 'node:crypto'
import { systemClock } from 'tamber-shared/clock'
import { createRelaySigningKey } from 'tamber-shared/own-relay/relay-certificates'
import { RelayFrameAuthenticator } from 'tamber-shared/own-relay/relay-frame-authenticator'
import { RELAY_SOCKET_PATH } from 'tamber-shared/protocol'
import { deviceDirectoryRoutes } from '../cloud/devices/device-directory.ts'
import { createDevices, type Devices } from '../cloud/devices/devices.ts'
import { addObjectRoutes } from '../cloud/files/object-routes.ts'
import { createObjectStore } from '../cloud/files/object-store.ts'
import { type ComputerOptions, createComputers } from '../computers.ts'
import { forRunnerOnly } from '../faults/control-routes.ts'
import { createFrameFaults } from '../faults/frame-faults.ts'
import { createHostObjects } from '../host-services.ts'
import { createRelay } from '../relay/relay.ts'
import { createRelaySockets } from '../relay/relay-sockets.ts'
import { chooseFolders, type Sandbox } from '../sandbox.ts'
import { refuseUpgrade, startHttpServer } from '../server/http-server.ts'
import { notFound, Refusal } from '../server/reply.ts'
import { optionalText, type RequestContext, Router, textField } from '../server/router.ts'
import { openState } from '../state.ts'
import { createMembers } from './members.ts'
import { membershipRoutes } from './membership-routes.ts'
import { pairingRoutes } from './pairing.ts'
import { relayCrypto } from './relay-crypto.ts'
import { createSignedHostLink } from './signed-host-link.ts'
import type { JoinRequest } from './skein/join-requests.ts'
import { linkComputer } from './skein/skein-computer.ts'
import { createSkeinService } from './skein/skein-service.ts'
import { GUEST_SOCKET_PATH, SKEIN_SOCKET_PATH } from './skein/uplinks.ts'

export interface SelfHostedRelayOptions {
  port: number
  /** The account whose devices may join. */
  accountId: string
  name?: string
  /** Names of the owner's computers that are reached through this relay. */
  computers?: string[]
  /**
   * Without it the state is kept in memory, and the relay's key and members are gone after
   * closing.
   */
  stateFile?: string
  workFolder?: string
  createHost: ComputerOptions['createHost']
  print?: (line: string) => void
  /** Phones in this machine's network may join, too. */
  inNetwork?: boolean
  /** Those of the owner's computers that know nothing of the peer network. */
  oldComputers?: string[]
  ownerName?: string
  /** A cloud whose people may be guests in the owner's shared tasks. */
  cloud?: string
  /** An older relay: it has no peer network. */
  isOld?: boolean
}

/** A relay as somebody runs it at home: it knows no accounts and no tokens, only devices that its owner let in. */
export async function startSelfHostedRelay(options: SelfHostedRelayOptions): Promise<Sandbox> {
  const {
    accountId,
    name = 'Home relay',
    print = () => {},
    inNetwork = false,
    isOld = false,
    oldComputers = [],
    ownerName = accountId,
    cloud,
  } = options
  const clock = systemClock
  const state = openState(options.stateFile ?? ':memory:')
  const folders = chooseFolders(options)
  const members = createMembers(state, clock, accountId)
  const known = createDevices(state, clock)
  const devices: Devices = {
    ...known,
    // Both have to go: if only the directory entry went, the device's old credential would still
    // be accepted.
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
  // Empty until the server listens. The closures below read it when they are called; a copy taken
  // here would stay empty.
  let origin = ''
  const people = { accountId, ownerName, cloud, origin: () => origin }
  const askOwner = ({ id, deviceId, deviceName, verifyCode }: JoinRequest) =>
    print(`${deviceName || deviceId} wants to join. If it shows ${verifyCode}, let it in:
  SANDBOX_ORIGIN=${origin} npm run -w sandbox steer decidePairing ${id} true`)
  // Made for an old relay, too, which then leaves out its routes, join requests and shared tasks.
  const skein = createSkeinService({ state, clock, members, devices, folder: folders.objects, askOwner, ...people })
  const sockets = createRelaySockets({ connect: relay.connect, authenticate: members.authenticate })
  const computers = createComputers({
    state,
    clock,
    relay,
    devices,
    // Lets the computers notice a simulated absence, which cuts connections but leaves this
    // process running.
    relayIsThere: () => !skein.isAway(),
    services: (account, deviceId) => ({
      objects: createHostObjects(objects, account),
      ...(!isOld && { sharedTasks: skein.sharedTasks(deviceId) }),
    }),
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
      // Has to come before admit: admitting tells the listeners, and that is how this
      // authenticator first gets a list with its own certificate in it. Later joins and dismissals
      // reach it the same way.
      members.onChange(() => authenticator.setCertificates(members.certificates()))
      // Replaces the credential from an earlier start. The members keep only its hash, so this is
      // the one moment at which it can be handed on.
      const { credential } = members.admit(deviceId, key, 'owner')
      const plain = createSignedHostLink(host.relay, authenticator, members)
      // A computer without the peer network gets the signed link alone; the others have that link
      // wrapped together with the network's keys and their credential.
      if (isOld || oldComputers.includes(host.name)) return options.createHost({ ...host, relay: plain })
      const { networkId, rootPublicKey } = skein
      const network = { relayId, baseUrl: () => origin, networkId, rootPublicKey, credential }
      return options.createHost({ ...host, ...linkComputer(host, plain, network) })
    },
  })

  // Routes learn who is asking from the credential alone. The account is the same for each device,
  // as the relay serves just one, and a missing or wrong credential ends in authenticate's 401.
  const caller = ({ headers }: RequestContext) => {
    const { deviceId } = members.authenticate(headers.authorization)
    return { account: { id: accountId }, deviceId }
  }
  const router = new Router()
  // New at each start, so what sign made before a restart does not match afterwards.
  const secret = randomUUID()
  router.add(
    pairingRoutes({
      members,
      joinRequests: isOld ? null : skein.joinRequests,
      clock,
      accountId,
      name,
      askOwner,
      inNetwork,
    }),
  )
  router.add(membershipRoutes({ caller, accountId, devices, relay }))
  router.add(deviceDirectoryRoutes({ caller }, devices, relay))
  if (!isOld) skein.addRoutes(router)
  router.add(
    forRunnerOnly({
      'POST /__sandbox/shared-tasks': ({ body }) => {
        const deviceId = textField(body, 'deviceId')
        const title = textField(body, 'title', 128)
        // A given session id wins; otherwise the task is looked up by its title on that computer.
        const sessionId = optionalText(body, 'sessionId') ?? computers.findTask(deviceId, title)
        if (!sessionId) throw notFound('This computer has no task with this title')
        const tasks = skein.sharedTasks(deviceId)
        const { sharedTaskId } = tasks.create(sessionId, title)
        const { invitation } = tasks.invite(sharedTaskId)
        // Takes the invitation to begin with the origin and keeps what follows, so the path can be
        // used with another address.
        return { sharedTaskId, invitation, path: invitation.slice(origin.length) }
      },
      'POST /__sandbox/shared-tasks/:id/close': ({ params, body }) =>
        skein.sharedTasks(textField(body, 'deviceId')).close(params.id ?? ''),
      'POST /__sandbox/agents': ({ body }) => computers.holdAgents(body.held === true),
      'GET /__sandbox/computers': () => ({ computers: computers.list() }),
      'POST /__sandbox/relay/away': ({ body }) => {
        // Away is set before the connections are cut. The other way round, a device that
        // reconnects at once could get back in.
        skein.goAway(Number(body.ms))
        relay.disconnect(() => true, 1001, 'relay is away')
      },
      'POST /__sandbox/relay/silent': ({ body }) => gate.silence(Number(body.ms), optionalText(body, 'deviceId')),
    }),
  )
  addObjectRoutes(router, {
    identity: { caller, clock },
    objects,
    // An HMAC with the secret above: the same text gives the same signature for as long as this
    // process runs.
    sign: (text) => Buffer.from(relayCrypto.hmacSha256(Buffer.from(secret), Buffer.from(text))).toString('base64url'),
    sharesTask: () => false,
  })
  const server = await startHttpServer({
    port: options.port,
    inNetwork,
    router,
    async beforeRoute(_method, path) {
      // The steering paths still answer during an absence, so a test can go on steering the relay.
      if (skein.isAway() && !path.startsWith('/__sandbox/')) throw new Refusal(503, 'RELAY_AWAY', 'The relay is away')
      return undefined
    },
    onUpgrade(incoming, socket, head) {
      // The query is cut off, as the paths below are compared whole.
      const path = incoming.url?.split('?')[0]
      // Sockets do not pass through beforeRoute, so the absence is checked here as well, before
      // the path.
      if (skein.isAway()) refuseUpgrade(socket, '503 Service Unavailable')
      else if (path === RELAY_SOCKET_PATH) sockets.upgrade(incoming, socket, head)
      else if (path === SKEIN_SOCKET_PATH || path === GUEST_SOCKET_PATH) skein.upgrade(incoming, socket, head)
      else refuseUpgrade(socket, '404 Not Found')
    },
  })
  // Takes the port from the server, because the one in the options may be 0, which leaves the
  // choice to the system.
  origin = `http://localhost:${server.port}`
  // Computers that are already known are resumed, and the names in the options are then ignored.
  // Otherwise both lists are added, so a name belongs in only one of them: computers with A and
  // oldComputers with B give A and B.
  if (computers.list().length > 0) computers.resume()
  else
    for (const computer of [...(options.computers ?? []), ...oldComputers]) computers.add({ accountId, name: computer })

  return {
    origin,
    // The order matters: computers stop while the relay they talk through still stands, the server
    // ends after its sockets, and the state closes only when nothing above needs it any more.
    // Temporary folders go last.
    async close() {
      await computers.stopAll()
      relay.disconnect(() => true, 1001, 'relay is ending')
      sockets.close()
      skein.close()
      await server.close()
      gate.clear()
      state.close()
      folders.removeTemporary()
    },
  }
}
