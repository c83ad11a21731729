/*
 * Gives a computer a second way to its phones: it builds a peer link beside the relay link, joins
 * the two into one, and wraps the object store so that it can use the peer link too. The link's
 * key seed lives in the computer's store and so outlasts a restart. UDP sockets are bound to the
 * loopback address.
 */
import { randomBytes } from 'node:crypto'
import { createSocket } from 'node:dgram'
import { createGuestAdmission } from 'computer/skein/guest-admission'
import { joinLinks } from 'computer/skein/several-links'
import { SkeinLink, type SkeinMachine } from 'computer/skein/skein-link'
import { createSkeinObjects } from 'computer/skein/skein-objects'
import type { HostOptions, HostRelayLink } from 'computer/types'
import { RELAY_AUTHORIZATION_SCHEME } from 'tamber-shared/relay-auth'
import type { UdpSocket } from 'tamber-shared/skein/engine/engine-types'
import type { UplinkWebSocket } from 'tamber-shared/skein/uplink'
import { WebSocket } from 'ws'

const HOST = '127.0.0.1'
const SEED = 'skein seed'

/** On this machine alone: whoever comes from elsewhere takes another way. */
const openUdp = (): Promise<UdpSocket> =>
  new Promise((resolve, reject) => {
    // The first error listener rejects the promise if binding fails. Once bound, it gives way to
    // one that does nothing, because a socket that emits an error without a listener would bring
    // the process down.
    const socket = createSocket('udp4')
    socket.once('error', reject)
    // Port 0 lets the system pick a free port, which is read back from the socket below.
    socket.bind(0, HOST, () => {
      socket.off('error', reject)
      // Whatever can't be sent is lost, as datagrams are.
      socket.on('error', () => undefined)
      resolve({
        port: socket.address().port,
        // With a callback, a failed send is reported there and not as an error event; the callback
        // drops it.
        send: ({ address, port }, datagram) => socket.send(datagram, port, address, () => undefined),
        onDatagram: (listener) => void socket.on('message', (datagram, from) => listener(from, datagram)),
        close: () => socket.close(),
      })
    })
  })

interface Membership {
  relayId: string
  baseUrl: () => string
  networkId: string
  rootPublicKey: string
  credential: string
}

/** The computer's way to its phones by the relay and, beside it, by the relay's peer network. */
export function linkComputer(
  { store, machine, clock, name, accountId, deviceId, objects, sharedTasks }: HostOptions,
  relay: HostRelayLink,
  { credential, ...network }: Membership,
): Pick<HostOptions, 'relay' | 'objects'> {
  // A stored seed is used again, so that the computer keeps its identity. A fresh one would give
  // it another signing key than the one it enrolled with.
  const seed = store.value(SEED, '') || randomBytes(32).toString('base64url')
  store.setValue(SEED, seed)
  const authorization = `${RELAY_AUTHORIZATION_SCHEME} ${credential}`
  const skeinMachine: SkeinMachine = {
    createWebSocket: (url, headers) => new WebSocket(url, { headers }) as unknown as UplinkWebSocket,
    ...(machine.createPeer && { createPeer: machine.createPeer }),
    openUdp,
    addresses: [HOST],
  }
  // Guests are let in by the computer itself, from its store and its shared tasks.
  const admitsGuest = createGuestAdmission(store, sharedTasks)
  // The bare credential was taken out of `network`, so it enters the link just as part of
  // `authorization`.
  const membership = { ...network, accountId, deviceId, name, seed, authorization, admitsGuest }
  const skein = new SkeinLink(membership, skeinMachine)
  return {
    relay: joinLinks(deviceId, [relay, skein], clock),
    objects: createSkeinObjects(skein, network.relayId, objects),
  }
}
