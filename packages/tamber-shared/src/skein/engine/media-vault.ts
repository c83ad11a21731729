/*
 * Encrypts media in pieces under a fresh AES-GCM key for each object and carries that key in a
 * header sealed for the recipient. A sender calls createUpload, then encrypt for the pieces in
 * order, then finish; a reader calls openHeader and may then decrypt pieces in any order. Both
 * ways register a session in one map, where its imported key stays until close.
 */
import type { AesGcm } from '../../aes-gcm.ts'
import { digestOf } from '../../digest.ts'
import { MEDIA_ENCRYPTED_HEADER_BYTES, MEDIA_PLAINTEXT_CHUNK_BYTES } from '../../skein.ts'
import { fromBase64Url } from '../encodings.ts'
import { encryptedSizeOf, MAX_PLAIN_MEDIA_BYTES, SEAL_BYTES } from '../media-layout.ts'
import { SkeinError } from '../skein-error.ts'
import { ByteReader, ByteWriter } from './bytes.ts'
import { ContentDigest, type DigestOfWhole } from './content-digest.ts'
import type { MediaSession } from './engine-types.ts'
import type { KeyPair } from './noise.ts'
import { sealFor, unsealWith } from './sealed-message.ts'

const VERSION = 2
const KEY_BYTES = 32
/** The content's key, sealed for the recipient. */
const SEALED_KEY_BYTES = 80
const NONCE_BYTES = 12
const NOTHING = new Uint8Array()

/**
 * One shape serves both directions: a session with content is an upload, one without it was opened
 * from a header and can't be finished.
 */
interface OpenMedia {
  size: number
  key: unknown
  /** Of the next piece to encrypt. */
  index: number
  /** Only of what goes out. */
  content?: ContentDigest
}

/** Size and binding are part of what the recipient's key opens: neither can be changed on the way. */
const purposeOf = (size: number, binding?: string) => JSON.stringify(['zephyn-skein-media-v2', size, binding ?? null])

/** Encrypts media piece by piece, so that any part can be read without the rest. */
export class MediaVault {
  private readonly own: KeyPair
  private readonly aesGcm: AesGcm
  private readonly randomBytes: (length: number) => Uint8Array
  private readonly open = new Map<number, OpenMedia>()
  private lastId = 0
  private readonly digestOfWhole: DigestOfWhole | undefined

  constructor(
    own: KeyPair,
    aesGcm: AesGcm,
    randomBytes: (length: number) => Uint8Array,
    digestOfWhole?: DigestOfWhole,
  ) {
    this.digestOfWhole = digestOfWhole
    this.own = own
    this.aesGcm = aesGcm
    this.randomBytes = randomBytes
  }

  async createUpload(recipientKey: string, size: number, binding?: string) {
    // A size of 0 is allowed: such an object has no pieces and can be finished at once.
    if (!Number.isSafeInteger(size) || size < 0 || size > MAX_PLAIN_MEDIA_BYTES)
      throw new SkeinError('INVALID_MEDIA_SIZE')
    const key = this.randomBytes(KEY_BYTES)
    const sealed = sealFor(fromBase64Url(recipientKey), purposeOf(size, binding), key, this.randomBytes)
    const header = new Uint8Array(MEDIA_ENCRYPTED_HEADER_BYTES)
    // Seven bytes come before the sealed key: one for the version and six for the size. Whatever
    // remains of the fixed header length stays zero, but is still covered by the header's digest.
    header.set(new ByteWriter(7 + SEALED_KEY_BYTES).u8(VERSION).u48(size).bytes(sealed).written())
    const session = await this.begin(key, size, header, binding)
    this.find(session.id).content = new ContentDigest(size, this.digestOfWhole)
    return { ...session, header }
  }

  async openHeader(header: Uint8Array, headerSha256: string, binding?: string): Promise<MediaSession> {
    // The digest covers the whole header, the unused rest included, and is compared before
    // anything is parsed or unsealed.
    const isWhole = header.length === MEDIA_ENCRYPTED_HEADER_BYTES && digestOf(header) === headerSha256
    if (!isWhole || header[0] !== VERSION) throw new SkeinError('INVALID_MEDIA_HEADER')
    const reader = new ByteReader(header.subarray(1))
    const size = reader.u48()
    // The size has to be read first because it is part of the purpose. With another size or
    // binding than the sender used, unsealing gives no key, and the length check below turns that
    // into the same error as a bad header.
    const key = unsealWith(this.own, purposeOf(size, binding), reader.bytes(SEALED_KEY_BYTES))
    if (key?.length !== KEY_BYTES || size > MAX_PLAIN_MEDIA_BYTES) throw new SkeinError('INVALID_MEDIA_HEADER')
    return this.begin(key, size, header, binding)
  }

  private async begin(bytes: Uint8Array, size: number, header: Uint8Array, binding?: string): Promise<MediaSession> {
    // Taken before the wait, so that two sessions begun at the same time get different numbers.
    const id = ++this.lastId
    const key = await this.aesGcm.importKey(bytes)
    // This wipes the caller's own array, not a copy, so createUpload must have sealed the key
    // before it calls begin.
    bytes.fill(0)
    this.open.set(id, { size, key, index: 0 })
    const headerSha256 = digestOf(header)
    return { id, size, encryptedSize: encryptedSizeOf(size), headerSha256, ...(binding && { binding }) }
  }
  private find(id: number): OpenMedia {
    const media = this.open.get(id)
    if (!media) throw new SkeinError('MEDIA_CLOSED')
    return media
  }

  /** The pieces come in order. */
  async encrypt(id: number, piece: Uint8Array): Promise<Uint8Array> {
    const media = this.find(id)
    // Claimed before the wait, so that overlapping calls don't encrypt under the same nonce.
    const index = media.index++
    // Every piece but the last must be full. For a size of one full piece plus 5 bytes, index 0
    // expects a full piece, index 1 expects 5 bytes and index 2 expects 0, which is refused.
    if (piece.length === 0 || piece.length !== pieceSize(media.size, index)) throw new SkeinError('INVALID_MEDIA_CHUNK')
    // The digest is of the plain content. It is fed before the wait, so its order follows the
    // indexes even when calls overlap.
    media.content?.update(piece)
    const sealed = await this.aesGcm.encrypt(media.key, nonceOf(index), piece, NOTHING)
    // The nonce in front is cut off because the reader can work it out from the index; decrypt
    // puts it back.
    return sealed.subarray(NONCE_BYTES)
  }
  async finish(id: number): Promise<{ sha256: string }> {
    const { size, index, content } = this.find(id)
    // A remaining piece size above 0 at the next index means that pieces are still to come.
    if (!content || pieceSize(size, index) > 0) throw new SkeinError('MEDIA_SIZE_MISMATCH')
    return { sha256: await content.hex() }
  }

  async decrypt(id: number, index: number, piece: Uint8Array): Promise<Uint8Array> {
    const { size, key } = this.find(id)
    const expected = pieceSize(size, index)
    if (expected === 0 || piece.length !== expected + SEAL_BYTES) throw new SkeinError('INVALID_MEDIA_CHUNK')
    // Rebuilds the layout that encrypt cut down: nonce first, then the sealed piece. A piece moved
    // to another index gets the wrong nonce and fails authentication.
    const sealed = new Uint8Array(NONCE_BYTES + piece.length)
    sealed.set(nonceOf(index))
    sealed.set(piece, NONCE_BYTES)
    return this.aesGcm.decrypt(key, sealed, NOTHING).catch((cause) => {
      throw new SkeinError('INVALID_MEDIA_CHUNK', { cause })
    })
  }

  close(id: number): void {
    // An unknown number is ignored; later calls with a closed one throw MEDIA_CLOSED.
    this.open.delete(id)
  }
}

/** 0 beyond the end. */
const pieceSize = (size: number, index: number) =>
  Math.max(0, Math.min(MEDIA_PLAINTEXT_CHUNK_BYTES, size - index * MEDIA_PLAINTEXT_CHUNK_BYTES))
/** Each object has a key of its own, so that the piece's number is never used twice with one. */
const nonceOf = (index: number) => new ByteWriter(NONCE_BYTES).u48(0).u48(index).written()
