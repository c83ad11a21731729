import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex } from '@noble/hashes/utils.js'

/** As much as a phone can hold twice. */
const MAX_WHOLE_BYTES = 33_554_432

export type DigestOfWhole = (bytes: Uint8Array<ArrayBuffer>) => Promise<Uint8Array>

/** The SHA-256 of what comes piece by piece: by the platform where it is quicker, which needs the whole at once. */
export class ContentDigest {
  private readonly digestOfWhole: DigestOfWhole | undefined
  private readonly whole: Uint8Array<ArrayBuffer> | null
  private readonly running = sha256.create()
  private at = 0

  constructor(size: number, digestOfWhole?: DigestOfWhole) {
    this.digestOfWhole = digestOfWhole
    this.whole = digestOfWhole && size <= MAX_WHOLE_BYTES ? new Uint8Array(size) : null
  }
  update(piece: Uint8Array): void {
    if (this.whole) this.whole.set(piece, this.at)
    else this.running.update(piece)
    this.at += piece.length
  }
  async hex(): Promise<string> {
    const { whole, digestOfWhole } = this
    if (!whole || !digestOfWhole) return bytesToHex(this.running.digest())
    const digest = await digestOfWhole(whole)
    whole.fill(0)
    return bytesToHex(digest)
  }
}
