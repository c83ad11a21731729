/*
 * Splits each question or answer into JSON frames of at most BLOCK_BYTES characters and joins them
 * again on the other side. A request's binary body follows its last frame as raw blocks, so the
 * channel must keep messages in order. Own questions wait in `pending` until an answer, a timeout
 * or the shutdown settles them, while half-received messages of both directions sit in
 * `assemblies`. A complete request goes to `serve`, and its answer travels back under the same
 * key. Broken rules are reported through `violated`, and ending the channel is left to that
 * callback.
 */
import { decodeBase64 } from '../base64.ts'
import { isRecord, type PlainRecord } from '../is-record.ts'
import { BLOCK_BYTES, FilePeerError } from './limits.ts'

export const RPC_BODY_MAX_BYTES = 1_048_576
/**
 * Base64 of the largest body: 1,048,576 bytes make 349,526 groups of three, the last one padded,
 * with 4 characters each.
 */
const MAX_BODY_BASE64 = 1_398_104
const MAX_TEXT = 4_194_304
/**
 * JSON may write one character as six: 16,384 control characters become 98,304, which still leaves
 * room for the other fields.
 */
const MAX_FRAME = 100_000
const MAX_PENDING = 4
const MAX_SERVED = 4
/**
 * Covers both directions. At most four can be answers, since an answer needs a pending question.
 */
const MAX_ASSEMBLED = 8
const ASSEMBLY_MS = 15_000
const TIMEOUT_MS = 15_000
const MAX_TIMEOUT_MS = 3_600_000
const KEY = /^\d{1,12}$/

/**
 * Values that are not integers, or not above the default, give the default: 5,000 becomes 15,000,
 * 20,000 stays, and 7,200,000 is cut to 3,600,000.
 */
export const rpcTimeoutMs = (timeoutMs: unknown): number =>
  Number.isInteger(timeoutMs) && (timeoutMs as number) > TIMEOUT_MS
    ? Math.min(MAX_TIMEOUT_MS, timeoutMs as number)
    : TIMEOUT_MS

interface Frame {
  key: string
  response: boolean
  data: string
  last: boolean
  /**
   * Length of the body in bytes, announced on the last frame of a request.
   */
  body?: number
}
interface Pending {
  resolve: (text: string) => void
  reject: (error: Error) => void
  timer: ReturnType<typeof setTimeout>
}
interface Assembly {
  data: string
  timer: ReturnType<typeof setTimeout>
  /**
   * Null while text is still arriving; set once the last frame has announced a body.
   */
  body: { remaining: number; parts: Uint8Array[] } | null
}

export interface RpcChannelOptions {
  channel: RTCDataChannel
  /** Serves a request; without it, none may arrive. */
  serve?: (text: string, body: Uint8Array | undefined) => Promise<string>
  /** The other side broke the rules, or fell silent in the middle of a message. */
  violated: () => void
}

/** Questions and answers beside the files, both ways on one channel. */
export class RpcChannel {
  private readonly options: RpcChannelOptions
  private readonly pending = new Map<string, Pending>()
  /**
   * Keyed by direction and number, because both sides count from 1 and "true:1" must not meet
   * "false:1".
   */
  private readonly assemblies = new Map<string, Assembly>()
  private lastKey = 0
  private served = 0
  /** The request whose body is arriving. */
  private arriving: string | null = null
  private isOver = false

  constructor(options: RpcChannelOptions) {
    this.options = options
    const { channel } = options
    // takeBody accepts ArrayBuffers alone; a Blob would count as a violation.
    channel.binaryType = 'arraybuffer'
    channel.onmessage = ({ data }) => {
      if (this.isOver) return
      try {
        // While a body is arriving, each message must be its next block. This holds because `send`
        // puts out the last frame and all blocks without a pause in which another frame could slip
        // in.
        if (this.arriving === null) this.takeFrame(parseFrame(data))
        else this.takeBody(this.arriving, data)
      } catch {
        options.violated()
      }
    }
    channel.addEventListener('close', () => this.shutdown())
  }

  get channel(): RTCDataChannel {
    return this.options.channel
  }

  request(text: string, timeoutMs: unknown, body?: Uint8Array): Promise<string> {
    if (this.pending.size >= MAX_PENDING || this.channel.readyState !== 'open')
      return Promise.reject(new FilePeerError('FILE_PEER_UNAVAILABLE'))
    const key = String(++this.lastKey)
    return new Promise((resolve, reject) => {
      // One timer covers the whole wait, including the time in which the answer is put together.
      const timer = setTimeout(() => {
        this.takePending(key)?.reject(new FilePeerError('FILE_PEER_TIMEOUT'))
        // What came of the answer would wait for its rest, and take the whole connection with it.
        this.drop(assemblyId(true, key))
      }, rpcTimeoutMs(timeoutMs))
      this.pending.set(key, { resolve, reject, timer })
      try {
        this.send(key, false, text, body)
      } catch (error) {
        this.takePending(key)?.reject(error as Error)
      }
    })
  }

  /** With a body as base64, which is how it comes out of the app. */
  async requestWithBase64(text: string, timeoutMs: unknown, base64?: string): Promise<string> {
    if (base64 === undefined) return this.request(text, timeoutMs)
    // The length is checked before decoding, so an oversized text costs no memory for its bytes.
    const body = base64.length <= MAX_BODY_BASE64 ? decodeBase64(base64) : null
    if (!body) throw new FilePeerError('FILE_PEER_RPC_SIZE')
    return this.request(text, timeoutMs, body)
  }

  shutdown(): void {
    if (this.isOver) return
    // Set first: closing the channel fires its close event, which calls this method again.
    this.isOver = true
    for (const key of [...this.pending.keys()]) this.takePending(key)?.reject(new FilePeerError('FILE_PEER_CLOSED'))
    for (const id of [...this.assemblies.keys()]) this.drop(id)
    this.channel.close()
  }

  private send(key: string, response: boolean, text: string, body?: Uint8Array): void {
    // An empty body is refused here, since parseFrame takes no announced length below 1.
    const isBodyFitting = !body || (body.length > 0 && body.length <= RPC_BODY_MAX_BYTES)
    if (text.length > MAX_TEXT || !isBodyFitting || this.channel.readyState !== 'open')
      throw new FilePeerError('FILE_PEER_RPC_SIZE')
    let at = 0
    // Runs at least once, so an empty text still sends one frame. 20,000 characters give frames of
    // 16,384 and 3,616. A cut inside a surrogate pair does no harm: JSON escapes the halves and
    // joining the frames restores them.
    do {
      const data = text.slice(at, at + BLOCK_BYTES)
      at += BLOCK_BYTES
      const last = at >= text.length
      this.channel.send(JSON.stringify({ key, response, data, last, ...(last && body && { body: body.length }) }))
    } while (at < text.length)
    for (let start = 0; body && start < body.length; start += BLOCK_BYTES)
      this.channel.send(body.slice(start, start + BLOCK_BYTES))
  }

  /**
   * Removing the entry and its timer before anyone settles it lets each question be settled just
   * once.
   */
  private takePending(key: string): Pending | undefined {
    const found = this.pending.get(key)
    this.pending.delete(key)
    clearTimeout(found?.timer)
    return found
  }

  private drop(id: string): void {
    clearTimeout(this.assemblies.get(id)?.timer)
    this.assemblies.delete(id)
  }

  private limit(): ReturnType<typeof setTimeout> {
    return setTimeout(this.options.violated, ASSEMBLY_MS)
  }

  private takeFrame({ key, response, data, last, body }: Frame): void {
    // The rest of an answer whose question has timed out is dropped quietly instead of counting as
    // a violation.
    if (response && !this.pending.has(key)) return
    const id = assemblyId(response, key)
    let message = this.assemblies.get(id)
    if (!message) {
      if (this.assemblies.size >= MAX_ASSEMBLED) throw new Error('too many messages')
      // This timer spans all text frames of the message and is not renewed by them; the body gets
      // a new one with each block.
      message = { data: '', timer: this.limit(), body: null }
      this.assemblies.set(id, message)
    }
    message.data += data
    if (message.data.length > MAX_TEXT) throw new Error('too long')
    if (!last) return
    if (body !== undefined) {
      clearTimeout(message.timer)
      message.timer = this.limit()
      message.body = { remaining: body, parts: [] }
      this.arriving = id
      return
    }
    this.drop(id)
    if (response) this.takePending(key)?.resolve(message.data)
    else this.dispatch(key, message.data)
  }

  private takeBody(id: string, data: unknown): void {
    const message = this.assemblies.get(id)
    const body = message?.body
    const part = data instanceof ArrayBuffer ? new Uint8Array(data) : null
    // Blocks must have exactly the size that `send` cuts: a body of 40,000 bytes comes as 16,384,
    // 16,384 and 7,232. A text message here fails too.
    if (!message || !body || part?.length !== Math.min(BLOCK_BYTES, body.remaining)) throw new Error('no such body')
    body.parts.push(part)
    body.remaining -= part.length
    clearTimeout(message.timer)
    if (body.remaining > 0) {
      message.timer = this.limit()
      return
    }
    this.arriving = null
    this.drop(id)
    // Bodies belong to requests alone, so the prefix is "false:" and the key is what follows it.
    this.dispatch(id.slice(assemblyId(false, '').length), message.data, joined(body.parts))
  }

  private dispatch(key: string, text: string, body?: Uint8Array): void {
    const { serve, violated } = this.options
    // A request counts as served until its answer is sent, so a fifth one at the same time throws
    // and ends in `violated`.
    if (!serve || this.served >= MAX_SERVED) throw new Error('not served')
    this.served++
    serve(text, body)
      .then((answer) => {
        // After a shutdown the answer is discarded; sending it would throw.
        if (!this.isOver) this.send(key, true, answer)
      })
      .catch(violated)
      .finally(() => this.served--)
  }
}

const assemblyId = (response: boolean, key: string) => `${response}:${key}`

function parseFrame(data: unknown): Frame {
  // Anything but a short enough string becomes an empty record, which fails the checks below.
  // Invalid JSON throws by itself, and the message handler catches both.
  const frame: PlainRecord = typeof data === 'string' && data.length <= MAX_FRAME ? JSON.parse(data) : {}
  if (!isRecord(frame)) throw new Error('no frame')
  const { key, response, data: text, last, body } = frame
  const isBody = body === undefined || (Number.isInteger(body) && (body as number) >= 1 && last && !response)
  const isFrame =
    typeof key === 'string' &&
    KEY.test(key) &&
    typeof response === 'boolean' &&
    typeof last === 'boolean' &&
    typeof text === 'string' &&
    text.length <= BLOCK_BYTES
  if (!isFrame || !isBody || ((body as number | undefined) ?? 0) > RPC_BODY_MAX_BYTES) throw new Error('no frame')
  return { key, response, data: text, last, ...(body !== undefined && { body: body as number }) }
}

function joined(parts: Uint8Array[]): Uint8Array {
  const bytes = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0))
  let at = 0
  for (const part of parts) {
    bytes.set(part, at)
    at += part.length
  }
  return bytes
}
