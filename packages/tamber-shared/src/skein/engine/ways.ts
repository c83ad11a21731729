import type { PeerAddress, SkeinPlatform, UdpSocket } from './engine-types.ts'
import type { Path } from './paths.ts'

/** As much as passes any network whole. */
const UDP_BYTES = 1_200
/** A relay's socket takes what it is given. */
const RELAY_BYTES = 16_000
const MAX_REMEMBERED = 512

/** By the relay and by UDP, as far as this device has them. */
export class Ways {
  udp: UdpSocket | null = null
  /** None while no relay is attached: what goes there is lost. */
  sendByRelay: ((relayId: string, datagram: Uint8Array) => void) | null = null
  private readonly relayPaths = new Map<string, Path>()

  async listen(openUdp: SkeinPlatform['openUdp'], receive: (path: Path, datagram: Uint8Array) => void): Promise<void> {
    this.udp = (await openUdp?.()) ?? null
    this.udp?.onDatagram((from, datagram) => receive(this.byUdp(from), datagram))
  }

  byRelay(relayId: string): Path {
    const known = this.relayPaths.get(relayId)
    if (known) return known
    const send = (datagram: Uint8Array) => this.sendByRelay?.(relayId, datagram)
    const path: Path = { kind: 'relay', link: relayId, key: `relay ${relayId}`, maxBytes: RELAY_BYTES, send }
    if (this.relayPaths.size < MAX_REMEMBERED) this.relayPaths.set(relayId, path)
    return path
  }
  byUdp(to: PeerAddress): Path {
    const send = (datagram: Uint8Array) => this.udp?.send(to, datagram)
    return { kind: 'udp', key: `udp ${to.address} ${to.port}`, maxBytes: UDP_BYTES, send }
  }
}
