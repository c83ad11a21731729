/*
 * Plays a language model that polishes a dictation and streams its answer as server-sent events.
 * `refine` takes the dictation from the last message, tidies it by plain text rules or puts
 * chatter in its place, and `stream` sends the result as JSON text in small pieces. A refusal is
 * thrown before an answer begins; the other troubles show inside a stream with status 200.
 */
import { Readable } from 'node:stream'
import { type Clock, sleep } from 'tamber-shared/clock'
import { invalidParams, Refusal, Reply, rateLimited } from '../server/reply.ts'
import { readMessage } from './realtime-connection.ts'
import type { VoiceTrouble } from './recognition.ts'

const STEP_CHARS = 12
const STEP_MS = 30

/** As its author would have typed it: without fillers, with capitals, a full stop and the words of their dictionary. */
export function tidyUp(dictation: string, matches = ''): string {
  // "um, water it" becomes "water it", comma and blank included, while the word borders leave
  // "umbrella" whole.
  const spoken = dictation.replace(/\b(um|uh|er)\b[,\s]*/gi, '').trim()
  const known = [...matches.matchAll(/“(.+?)” 可能是 “(.+?)”/g)]
  // Dictionary terms go in before the capital and the full stop are added, so a replaced first
  // word gets its capital as well.
  const spelt = known.reduce((text, [, heard = '', term = '']) => text.replaceAll(heard, term), spoken)
  // A dictation of nothing but fillers stays empty instead of turning into a lone full stop.
  return spelt && `${spelt.charAt(0).toUpperCase()}${spelt.slice(1)}${/[.!?。！？]$/.test(spelt) ? '' : '.'}`
}

/** A model's answer, as it writes it. */
async function* stream(text: string, trouble: VoiceTrouble['refiner'], clock: Clock): AsyncGenerator<string> {
  const reply = JSON.stringify({ text })
  // "Water the tomatoes." leaves as `{"text":"Wat`, `er the tomat` and `oes."}`, so a client must
  // join the pieces before it parses them. A reply of up to 12 characters is a single piece and
  // shows neither a break nor a silence.
  for (let at = 0; at < reply.length; at += STEP_CHARS) {
    if (trouble === 'breaks' && at > 0) {
      yield 'data: {"error":{"message":"Overloaded"}}\n\n'
      return
    }
    // Until the client gives up.
    if (trouble === 'silent' && at > 0) await new Promise(() => {})
    yield `data: ${JSON.stringify({ choices: [{ delta: { content: reply.slice(at, at + STEP_CHARS) } }] })}\n\n`
    await sleep(STEP_MS, clock)
  }
  yield 'data: {"choices":[],"usage":{"total_tokens":200}}\n\ndata: [DONE]\n\n'
}

/** Answers one request to polish a dictation. */
export function refine(body: Record<string, unknown>, trouble: VoiceTrouble['refiner'], clock: Clock): Reply {
  if (trouble === 'refuses') throw new Refusal(503, 'UNAVAILABLE', 'No model is free')
  const messages = Array.isArray(body.messages) ? body.messages : []
  const asked = readMessage(String(messages.at(-1)?.content ?? ''))
  const input = asked?.input as Record<string, unknown> | undefined
  if (asked?.schemaName !== 'dictation_refinement' || typeof input?.dictationText !== 'string')
    throw invalidParams('The last message must hold a dictation')
  const text =
    trouble === 'chats'
      ? 'Sure, I would be happy to help you with that! Here are a few ideas to begin with.'
      : tidyUp(input.dictationText, String(input.userDictionaryMatches ?? ''))
  return new Reply(200, Readable.from(stream(text, trouble, clock)), { 'content-type': 'text/event-stream' })
}

/** Each session may ask so often. */
export function countRequest(session: { refinements: number }, limit: number): void {
  if (session.refinements >= limit) throw rateLimited(60)
  session.refinements += 1
}
