import { ByteReader, ByteWriter } from './bytes.ts'
import { nextKey, seal, unseal } from './noise.ts'

/** Each key serves so many packets; nobody finds it again afterwards, not even its owner. */
const PACKETS_PER_KEY = 65_536
const TAG_BYTES = 16
/** Kind, the receiver's number of the connection, and the packet's own number. */
export const PACKET_HEAD_BYTES = 13
export const PACKET_EXTRA_BYTES = PACKET_HEAD_BYTES + TAG_BYTES
export const DATA_PACKET = 3

/** The packet's number is its nonce, so that packets may be lost or overtake each other. */
export class PacketCipher {
  private sendKey: Uint8Array
  private sendTurn = 0
  private receiveKey: Uint8Array
  private receiveTurn = 0
  private lastReceiveKey: Uint8Array | null = null

  constructor({ send, receive }: { send: Uint8Array; receive: Uint8Array }) {
    this.sendKey = send
    this.receiveKey = receive
  }
  /** How often a key was renewed. */
  get rotations(): number {
    return this.sendTurn + this.receiveTurn
  }

  seal(connection: number, number: number, text: Uint8Array): Uint8Array {
    while (this.sendTurn < Math.floor(number / PACKETS_PER_KEY)) {
      this.sendKey = nextKey(this.sendKey)
      this.sendTurn++
    }
    const packet = new ByteWriter(PACKET_EXTRA_BYTES + text.length).u8(DATA_PACKET).u48(connection).u48(number)
    const head = packet.written()
    return packet.bytes(seal(this.sendKey, number, head, text)).written()
  }

  /** Null for anything that the other side did not send. */
  unseal(packet: Uint8Array): { number: number; text: Uint8Array } | null {
    if (packet.length < PACKET_EXTRA_BYTES) return null
    const head = packet.subarray(0, PACKET_HEAD_BYTES)
    const number = new ByteReader(head.subarray(7)).u48()
    const ahead = Math.floor(number / PACKETS_PER_KEY) - this.receiveTurn
    const key = [this.lastReceiveKey, this.receiveKey, ahead === 1 ? nextKey(this.receiveKey) : null][ahead + 1]
    if (!key) return null
    try {
      const text = unseal(key, number, head, packet.subarray(PACKET_HEAD_BYTES))
      if (ahead === 1) {
        this.lastReceiveKey = this.receiveKey
        this.receiveKey = key
        this.receiveTurn++
      }
      return { number, text }
    } catch {
      return null
    }
  }
}
