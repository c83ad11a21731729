/**
 * Packs and unpacks the binary fields of packets and handshakes. Both classes keep a position that
 * moves on with the calls, so a reader has to ask for the same fields in the same order as they
 * were written. Numbers go through a DataView, which is big-endian by default and throws past the
 * end.
 */
const U32 = 2 ** 32

/** Writes numbers, big-endian, and bytes into a buffer of fixed size. */
export class ByteWriter {
  at = 0
  private readonly buffer: Uint8Array
  private readonly view: DataView

  constructor(size: number) {
    this.buffer = new Uint8Array(size)
    this.view = new DataView(this.buffer.buffer)
  }

  get room(): number {
    return this.buffer.length - this.at
  }
  u8(value: number): this {
    this.view.setUint8(this.at, value)
    this.at += 1
    return this
  }
  u16(value: number): this {
    this.view.setUint16(this.at, value)
    this.at += 2
    return this
  }
  u32(value: number): this {
    this.view.setUint32(this.at, value)
    this.at += 4
    return this
  }
  /**
   * Split by division, since bit operations cut numbers to 32 bits: 2 ** 32 + 5 is written as 1,
   * then 5.
   */
  u48(value: number): this {
    return this.u16(Math.floor(value / U32)).u32(value % U32)
  }
  bytes(bytes: Uint8Array): this {
    this.buffer.set(bytes, this.at)
    this.at += bytes.length
    return this
  }
  /**
   * A view of the writer's own memory, not a copy.
   */
  written(): Uint8Array {
    return this.buffer.subarray(0, this.at)
  }
}

/** Throws where the bytes end too early. */
export class ByteReader {
  private at = 0
  private readonly buffer: Uint8Array
  private readonly view: DataView

  constructor(buffer: Uint8Array) {
    this.buffer = buffer
    // The bytes may be part of a larger buffer, so the view needs their offset.
    this.view = new DataView(buffer.buffer, buffer.byteOffset, buffer.byteLength)
  }

  get left(): number {
    return this.buffer.length - this.at
  }
  u8(): number {
    this.at += 1
    return this.view.getUint8(this.at - 1)
  }
  u16(): number {
    this.at += 2
    return this.view.getUint16(this.at - 2)
  }
  u32(): number {
    this.at += 4
    return this.view.getUint32(this.at - 4)
  }
  u48(): number {
    return this.u16() * U32 + this.u32()
  }
  bytes(length: number): Uint8Array {
    // Without this check, subarray would quietly give fewer bytes.
    if (length > this.left) throw new RangeError('bytes end too early')
    this.at += length
    return this.buffer.subarray(this.at - length, this.at)
  }
}
