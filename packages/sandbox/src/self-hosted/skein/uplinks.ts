/*
 * Keeps one WebSocket per device or guest and passes frames between them. Text from a device is
 * its presence, which goes to the network; binary frames hold datagrams, forwarded if the sender
 * may reach the target. Changes in the network or the grants send each admitted socket a new
 * directory and close the others. Presence lasts as long as the socket that is current for its id.
 */
import type { IncomingMessage } from 'node:http'
import { MAX_CONTROL_BYTES } from 'tamber-shared/skein'
import { guestRelayId, isGuestRelayId } from 'tamber-shared/skein/client/scoped-frames'
import { decodeDatagrams, encodeDatagrams } from 'tamber-shared/skein/datagram-frames'
import { type WebSocket, WebSocketServer } from 'ws'
import { signInSockets } from '../../server/sign-in-sockets.ts'
import type { Grants } from './grants.ts'
import type { SkeinNetworkMembers, SkeinPresence } from './network.ts'
import type { CheckRequest } from './signed-requests.ts'

export const SKEIN_SOCKET_PATH = '/api/skein/ws'
export const GUEST_SOCKET_PATH = '/api/skein/guest/ws'
const MAX_BUFFERED_BYTES = 8 * 1_048_576
const MAX_RECORD_BYTES = 32 * 1_048_576
const REMOVED = 4410

/**
 * Connections of the network's devices: the directory goes to them, and datagrams between them. A guest sees and reaches
 * the one computer that let it in.
 */
export function createUplinks(network: SkeinNetworkMembers, grants: Grants, check: CheckRequest) {
  // It has no port of its own: connections arrive through `upgrade`. Messages above `maxPayload`
  // make the library close the connection.
  const server = new WebSocketServer({ noServer: true, maxPayload: MAX_CONTROL_BYTES, perMessageDeflate: false })
  const sockets = new Map<string, WebSocket>()
  /** Share of all datagrams that get lost, on request. */
  let lostShare = 0
  let awayUntil = 0
  const passed: Buffer[] = []
  let passedBytes = 0

  const hostOf = (id: string) => grants.find(id)?.hostDeviceId
  // Asked again at each directory round, so a guest whose grant has ended is put out just like a
  // removed device.
  const isAdmitted = (id: string) =>
    isGuestRelayId(id) ? hostOf(id) !== undefined : network.certificateOf(id) !== null
  // A guest reaches its host and nobody else; a device reaches a guest that it hosts, and other
  // devices freely. For a guest of `desk`, `desk` may send to it but `phone` may not.
  const mayReach = (from: string, to: string) => {
    if (isGuestRelayId(from)) return hostOf(from) === to
    return !isGuestRelayId(to) || hostOf(to) === from
  }
  // A guest gets its host's entry and its own grant. A device gets the whole list and the grants
  // and requests that concern it.
  function directory(id: string) {
    const guest = grants.find(id)
    const devices = network.directory()
    if (!guest) return { devices, delegations: grants.ofHost(id), delegationRequests: grants.requestsTo(id) }
    const host = devices.filter(({ certificate }) => certificate.deviceId === guest.hostDeviceId)
    return { devices: host, delegations: [guest] }
  }
  let isTelling = false
  const tellAll = () => {
    // Several changes in one go lead to a single round, which runs after them and so shows the
    // final state.
    if (isTelling) return
    isTelling = true
    setImmediate(() => {
      // Reset before the loop, so that a change during the round calls for another one.
      isTelling = false
      for (const [id, socket] of sockets) {
        if (isAdmitted(id)) socket.send(JSON.stringify({ type: 'directory', ...directory(id) }))
        else socket.close(REMOVED, 'device removed')
      }
    })
  }
  network.onChange(tellAll)
  grants.onChange(tellAll)

  function join(socket: WebSocket, deviceId: string): void {
    const previous = sockets.get(deviceId)
    // The new socket is entered before the old one is closed. The old one's close handler then
    // finds another socket under the id and leaves the presence alone.
    sockets.set(deviceId, socket)
    previous?.close(1000, 'replaced')
    socket.on('close', () => {
      if (sockets.get(deviceId) !== socket) return
      sockets.delete(deviceId)
      network.leave(deviceId)
    })
    socket.on('message', (data, isBinary) => {
      // Text that isn't a valid presence costs the sender its connection.
      if (isBinary) forward(deviceId, data as Buffer)
      else if (!takePresence(deviceId, data.toString())) socket.close(1008, 'not understood')
    })
    socket.send(
      JSON.stringify({ type: 'hello', protocolVersion: 2, deviceId, notifications: true, ...directory(deviceId) }),
    )
  }

  function takePresence(deviceId: string, text: string): boolean {
    // Guests have no presence, so text from a guest is treated as not understood and closes its
    // socket.
    const presence = isGuestRelayId(deviceId) ? null : parsePresence(text)
    if (presence) network.enter(deviceId, presence)
    return presence !== null
  }

  /** What can't be delivered now is lost: the devices know how to live with that. */
  function forward(from: string, frame: Buffer): void {
    // A frame that can't be decoded has no target and is not forwarded.
    const { deviceId: to, datagrams = [] } = decodeDatagrams(frame) ?? {}
    const target = to && mayReach(from, to) && sockets.get(to)
    // Counts the frames that aren't kept too, so once the total reaches 32 MiB the record stays
    // closed, even to small frames.
    passedBytes += frame.length
    if (passedBytes < MAX_RECORD_BYTES) passed.push(frame)
    // `Math.random()` is at least 0 and below 1: a share of 0 loses nothing, 1 loses everything,
    // and 0.25 loses about a quarter.
    const left = datagrams.filter(() => Math.random() >= lostShare)
    // A receiver with 8 MiB still waiting gets nothing more for now, which keeps a slow connection
    // from filling the memory. The frame goes out under the sender's id, not the target's.
    if (target && left.length > 0 && target.bufferedAmount < MAX_BUFFERED_BYTES)
      target.send(encodeDatagrams(from, left))
  }

  const identify = (authorization: string | undefined, { url = '' }: IncomingMessage): string => {
    const request = { method: 'GET', path: url, headers: { authorization } }
    // The whole URL is compared, so a guest's path with a query would be checked as a device's.
    return url === GUEST_SOCKET_PATH ? guestRelayId(grants.identify(request)) : check(request).deviceId
  }

  return {
    isAway: () => Date.now() < awayUntil,
    upgrade: signInSockets(server, identify, join),
    loseDatagrams(share: number): void {
      lostShare = share
    },
    /** Nobody reaches the network's service for so long. */
    goAway(ms: number): void {
      awayUntil = Date.now() + ms
      // Cuts the connections without a closing handshake, as a failing network would.
      for (const socket of server.clients) socket.terminate()
    },
    /** Everything that devices gave it to pass on, as whoever runs the relay could keep it. */
    passed: () => passed,
    close(): void {
      // Cleared first, so the close handlers find no current socket and don't report the devices
      // as gone while the service shuts down.
      sockets.clear()
      for (const socket of server.clients) socket.terminate()
      server.close()
    },
  }
}

function parsePresence(text: string): SkeinPresence | null {
  try {
    const { type, remoteControlEnabled, capabilities, ...about } = JSON.parse(text)
    const isWhole = type === 'presence' && typeof remoteControlEnabled === 'boolean' && Array.isArray(capabilities)
    // Entries of `capabilities` are turned into text, whatever they were.
    return isWhole ? { remoteControlEnabled, capabilities: capabilities.map(String), ...aboutDevice(about) } : null
  } catch {
    // Broken JSON and a bare `null` both end up here, the latter because it can't be taken apart.
    return null
  }
}
function aboutDevice({ platform, appVersion, busy, deviceName }: Record<string, unknown>) {
  // Cuts text to 128 characters and drops values of other types. A missing platform or version
  // becomes empty, whereas a missing name leaves the field out altogether.
  const text = (value: unknown) => (typeof value === 'string' ? value.slice(0, 128) : undefined)
  const name = text(deviceName)
  return {
    ...{ platform: text(platform) ?? '', appVersion: text(appVersion) ?? '', busy: busy === true },
    ...(name !== undefined && { deviceName: name }),
  }
}
