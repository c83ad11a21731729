/*
 * Asks a language model for a JSON object and puts its answer together, streamed or not. The
 * client posts one request, renews the token once on a 401 and hands the response to the reader
 * that suits the platform. Both readers feed blocks of events to the same gatherer, which collects
 * the content, reports the growing "text" field and throws at the end if an error event came by.
 * The collected string is parsed as an object last.
 */
import { asRecord, parseJson, readText } from '@/lib/read-record'
import { voiceHash } from '../history/voice-hash'
import { VoiceError } from '../service/voice-errors'
import { extractJsonStringFieldSnapshot } from './refinement-text'

const MAX_RESPONSE_CHARS = 200_000
const MAX_STREAM_CHARS = 2_000_000

const failed = () => new VoiceError('recognitionFailed')

/** The same for the request and for the one that warms the model up, so that both meet one cache entry. */
export function makeMobileRefinerPromptCacheKey(parts: {
  model: string
  schemaName: string
  promptVersion?: string
  system: string
  scope?: string
}): string {
  const { model, schemaName, promptVersion = '', system, scope } = parts
  const digest = (text: string) => voiceHash(text) + voiceHash(text, 19_088_743)
  // System prompt and scope go in as digests, so line breaks inside them cannot blur the borders
  // between the parts. The user's context is not part of the key.
  const whole = [model, promptVersion, digest(system), digest(scope?.trim() || 'default')].join('\n')
  return `zqt:${schemaName}:${digest(whole)}`
}

function deltaOf(event: unknown): string {
  const choices = asRecord(event)?.choices
  // Content may be a string or a list of parts: flatMap opens the list, and missing or null
  // content adds nothing.
  return (Array.isArray(choices) ? choices : [])
    .flatMap((choice) => asRecord(asRecord(choice)?.delta)?.content ?? [])
    .map((part) => (typeof part === 'string' ? part : (readText(asRecord(part)?.text) ?? '')))
    .join('')
}

/** The data of one event; undefined for comments, the end mark and what is no JSON. */
function readEvent(block: string): unknown {
  // One blank after the colon belongs to the event format; further ones are data. Several data
  // lines of one event are joined with line breaks.
  const data = block.split('\n').flatMap((line) => (line.startsWith('data:') ? line.slice(5).replace(/^ /, '') : []))
  return data.length > 0 ? parseJson(data.join('\n')) : undefined
}

/** Puts a reply together from its events; `onTextSnapshot` hears each new state of its text. */
function gatherReply(onTextSnapshot?: (text: string) => void) {
  let [content, shown, hasFailed] = ['', '', false]
  return {
    take(block: string): void {
      const event = readEvent(block)
      // An error is only noted here and thrown by end(), so callers must call end() before they
      // trust the text.
      if (asRecord(asRecord(event)?.error)) hasFailed = true
      content += deltaOf(event)
      if (content.length > MAX_RESPONSE_CHARS) throw failed()
      const text = extractJsonStringFieldSnapshot(content, 'text')
      // Events that leave the text as it was, such as those for the closing brace, are not
      // reported, nor is an empty text.
      if (!text || text === shown) return
      shown = text
      onTextSnapshot?.(text)
    },
    end(): string {
      if (hasFailed) throw failed()
      return content.trim()
    },
  }
}

/** Reads a reply while the model writes it. */
export async function readStreamingChatCompletion(
  stream: ReadableStream<Uint8Array>,
  onTextSnapshot?: (text: string) => void,
): Promise<string> {
  const reader = stream.getReader()
  const decoder = new TextDecoder()
  const reply = gatherReply(onTextSnapshot)
  let [pending, total] = ['', 0]
  try {
    for (;;) {
      const { done, value } = await reader.read()
      // With stream set, the decoder keeps back the bytes of an unfinished character until the
      // next piece. The last call, without a value, flushes it.
      pending += decoder.decode(value, { stream: !done })
      total += value?.length ?? 0
      // A line end may be cut in two.
      const isCut = !done && pending.endsWith('\r')
      // A \r at the end of a piece waits for the next one. Turned into \n at once, it would form
      // an empty line with the \n that follows and end the event too early.
      pending = (isCut ? pending.slice(0, -1) : pending).replace(/\r\n?/g, '\n') + (isCut ? '\r' : '')
      const blocks = pending.split('\n\n')
      // What follows the last empty line may be half an event, so it stays for the next round.
      pending = blocks.pop() ?? ''
      for (const block of blocks) reply.take(block)
      // The total counts bytes, the pending rest characters. The second limit stops a stream that
      // never sends an empty line.
      if (total > MAX_STREAM_CHARS || pending.length > MAX_RESPONSE_CHARS) throw failed()
      if (done) break
    }
    // The last event may come without an empty line after it.
    if (pending.trim()) reply.take(pending)
  } finally {
    reader.releaseLock()
  }
  return reply.end()
}

/** Reads a reply that has come as one text: the same events, or a plain document. */
export function readBufferedChatCompletion(body: string, onTextSnapshot?: (text: string) => void): string {
  if (body.length > MAX_STREAM_CHARS) throw failed()
  const reply = gatherReply(onTextSnapshot)
  for (const block of body.replace(/\r\n?/g, '\n').split(/\n{2,}/)) reply.take(block)
  // A plain document has no data lines, so the gatherer returns an empty string and the message
  // content is taken instead.
  return reply.end() || extractChatCompletionContent(parseJson(body))
}

function extractChatCompletionContent(document: unknown): string {
  const choices = asRecord(document)?.choices
  const content = asRecord(asRecord(Array.isArray(choices) ? choices[0] : null)?.message)?.content
  // Content that is already an object is turned back into text, because the caller parses the
  // result.
  const text = typeof content === 'string' ? content : content ? JSON.stringify(content) : ''
  if (!text) throw failed()
  return text
}

/** The object in a model's reply, also where words stand around it. */
export function parseJsonObject(text: string): unknown {
  const whole = parseJson(text)
  // The second try runs from the first opening brace to the last closing one: 'Sure:
  // {"text":"a"}.' gives {"text":"a"}. Lists and bare values are refused below.
  const value = whole === undefined ? parseJson(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)) : whole
  if (!asRecord(value)) throw failed()
  return value
}

export interface RefinerTarget {
  url: string
  authorization: string
}

export interface ModelRequest {
  model: string
  schemaName: string
  system: string
  /**
   * The whole object is sent; its version is named here because it enters the cache key.
   */
  user: { promptVersion?: string }
  promptCacheScope?: string
  onTextSnapshot?: (text: string) => void
}

/** Asks a language model for an object, through the voice service. */
export class MobileLiteLlmTextModelClient {
  private readonly target: (options: { refreshAccessToken: boolean }) => Promise<RefinerTarget>
  private readonly fetch: typeof fetch

  constructor(target: (options: { refreshAccessToken: boolean }) => Promise<RefinerTarget>, request = fetch) {
    this.target = target
    this.fetch = request
  }

  async requestJson(request: ModelRequest): Promise<unknown> {
    const { model, schemaName, system, user, promptCacheScope: scope, onTextSnapshot } = request
    const { promptVersion } = user
    // Built once, so that the second attempt sends exactly the same request.
    const body = JSON.stringify({
      model,
      response_format: { type: 'json_object' },
      prompt_cache_key: makeMobileRefinerPromptCacheKey({ model, schemaName, promptVersion, system, scope }),
      stream: true,
      stream_options: { include_usage: true },
      messages: [
        { role: 'system', content: system },
        { role: 'user', content: JSON.stringify({ schemaName, input: user }) },
      ],
    })
    const { url, authorization } = await this.target({ refreshAccessToken: false })
    const send = (Authorization: string) =>
      this.fetch(url, {
        method: 'POST',
        headers: { Authorization, 'Content-Type': 'application/json', Accept: 'text/event-stream' },
        body,
      })
    let response = await send(authorization)
    // Only the authorization is renewed; the address from the first call stays. A second 401 is
    // not tried again but fails in the next line.
    if (response.status === 401) response = await send((await this.target({ refreshAccessToken: true })).authorization)
    if (!response.ok) throw failed()
    // Not every platform hands a reply on while it comes.
    return parseJsonObject(
      response.body
        ? await readStreamingChatCompletion(response.body, onTextSnapshot)
        : readBufferedChatCompletion(await response.text(), onTextSnapshot),
    )
  }
}
