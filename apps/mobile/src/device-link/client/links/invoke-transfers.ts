/*
 * Shrinks large answers in both directions. When asking, `prepare` adds an offer to the invoke,
 * with the digest of the last packed result for the same question, and its `decode` turns the
 * answer back into a plain one. When answering, `noteOffer` remembers the asker's offer until
 * `encode` uses it to send the result plain, packed or as a mere "not modified".
 */
import type { DeviceLinkEnvelope, InvokePayload, InvokeResultPayload } from 'tamber-shared/envelope'
import { isRecord } from 'tamber-shared/is-record'
import type { InvokeTransferOffer } from 'tamber-shared/reliable-transport'
import { LruCache } from '@/lib/lru-cache'
import type { InvokeMetric, TransferCodec } from '../client-types'

const MAX_KNOWN_RESULTS = 64
const MAX_KNOWN_BYTES = 8_388_608
const MAX_OFFERS = 256
/** Below this, packing costs more than it saves. */
const MIN_PACKED_LENGTH = 4_096

export interface PreparedTransfer {
  payload: InvokePayload
  decode(answer: InvokeResultPayload): Promise<InvokeResultPayload>
}

/** Large answers between the user's own devices travel packed, or not at all when the asker still holds them. */
export class InvokeTransfers {
  private readonly codec: TransferCodec | undefined
  private readonly now: () => number
  private readonly record: (metric: InvokeMetric) => void
  private readonly results = new LruCache<string, { digest: string; text: string }>({
    maxEntries: MAX_KNOWN_RESULTS,
    maxBytes: MAX_KNOWN_BYTES,
    // Strings count two bytes per UTF-16 unit, so about 4.2 million characters fill the cache.
    sizeOf: ({ text }) => text.length * 2,
  })
  /**
   * Bounded, since an invoke may never be answered; an evicted offer only means a plain answer.
   */
  private readonly offers = new LruCache<string, InvokeTransferOffer>({ maxEntries: MAX_OFFERS })

  constructor(codec: TransferCodec | undefined, now: () => number, record: (metric: InvokeMetric) => void) {
    this.codec = codec
    this.now = now
    this.record = record
  }

  /** The invoke with an offer to answer it packed, or null when nothing is gained. */
  prepare(peer: string, payload: InvokePayload): PreparedTransfer | null {
    const { codec } = this
    if (!codec) return null
    // Built from the payload before the offer is added, so the same question finds its earlier
    // result.
    const key = JSON.stringify([peer, payload.channel, payload.args])
    const known = this.results.get(key)
    const transfer: InvokeTransferOffer = { version: 1, gzip: true }
    if (known) transfer.known = known.digest
    return {
      payload: { ...payload, transfer },
      decode: async (answer) => {
        const packed = answer.ok ? answer.transfer : undefined
        if (!packed) return answer
        if ('notModified' in packed) {
          // `known` was captured when the offer was made, so an eviction in the meantime does no
          // harm.
          if (!known) throw new Error('Missing remote result')
          // Parsed anew each time, so a caller that changes its result does not alter the cached
          // text.
          return { ok: true, result: JSON.parse(known.text) }
        }
        const startedAt = this.now()
        const text = await codec.gunzipBase64(packed.gzipBase64)
        const inflatedAt = this.now()
        const result: unknown = JSON.parse(text)
        // Stored only after parsing succeeded; broken text is not offered as known later.
        this.results.set(key, { digest: packed.digest, text })
        const parseMs = this.now() - inflatedAt
        this.record({ channel: payload.channel, phase: 'decoded', inflateMs: inflatedAt - startedAt, parseMs })
        return { ok: true, result }
      },
    }
  }

  /** Notes what the asker of an inbound invoke can unpack. */
  noteOffer(envelope: DeviceLinkEnvelope): void {
    const offer = isRecord(envelope.payload) ? envelope.payload.transfer : undefined
    if (!this.codec || !envelope.src || !envelope.id || !isRecord(offer) || offer.version !== 1 || offer.gzip !== true)
      return
    const known = typeof offer.known === 'string' ? { known: offer.known } : {}
    this.offers.set(`${envelope.src}\0${envelope.id}`, { version: 1, gzip: true, ...known })
  }

  encode(peer: string, requestId: string, result: InvokeResultPayload): InvokeResultPayload {
    const key = `${peer}\0${requestId}`
    const offer = this.offers.get(key)
    // An offer serves one answer and is dropped even when the result then goes out plain.
    this.offers.delete(key)
    if (!this.codec || !offer || !result.ok) return result
    // `JSON.stringify` gives undefined for an undefined result, which the cast keeps visible.
    const text = JSON.stringify(result.result) as string | undefined
    if (text === undefined || text.length < MIN_PACKED_LENGTH) return result
    const digest = this.codec.digest(text)
    // Reached only by long texts, so a short result travels whole even if the asker holds it.
    if (digest === offer.known) return { ok: true, result: null, transfer: { notModified: true } }
    return { ok: true, result: null, transfer: { gzipBase64: this.codec.gzipBase64(text), digest } }
  }

  clear(): void {
    this.results.clear()
    this.offers.clear()
  }
}
