/*
 * Speaks a JSON protocol over one socket: `session.update` makes the connection ready, appended
 * audio goes to the listener, and what it reads goes back as interim and completed transcripts.
 * Where the server finds the end of an utterance, a pause completes it; in the manual profile
 * sentences gather in `uncommitted` until the client commits. The messages about one utterance
 * share `itemId`, which is renewed after the last of them.
 */
import { randomUUID } from 'node:crypto'
import type { WebSocket } from 'ws'
import { createListener } from './listener.ts'
import type { Recognition } from './recognition.ts'

export type RealtimeProfile = 'quenmar-transcription-v1' | 'qwen-asr-server-vad' | 'openai-transcription-manual'

const ITEM = 'conversation.item.input_audio_transcription.'

export function readMessage(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text)
    // `typeof null` is "object" too, hence the cast. Numbers, strings and booleans come out as
    // null, just like broken JSON.
    return typeof value === 'object' ? (value as Record<string, unknown> | null) : null
  } catch {
    return null
  }
}

/** Recognition that speaks JSON. One profile leaves it to the client where an utterance ends. */
export function serveRealtime(socket: WebSocket, profile: RealtimeProfile, recognition: Recognition): void {
  const { clock, trouble } = recognition
  const isManual = profile === 'openai-transcription-manual'
  const say = (type: string, fields: object = {}) => {
    // The delayed `session.updated` may fall due after the client has gone.
    if (socket.readyState === socket.OPEN) socket.send(JSON.stringify({ type, ...fields }))
  }
  let itemId = randomUUID()
  let sentences = 0
  let uncommitted: string[] = []
  // A language with blanks: each later sentence begins with one.
  const spaced = (text: string) => (sentences > 0 && text ? ` ${text}` : text)
  const complete = (text: string) => {
    say('input_audio_buffer.committed', { item_id: itemId })
    // A failure leaves `sentences` as it was: if the first utterance fails, the next one still
    // begins without a blank.
    if (recognition.takeFailure()) say(`${ITEM}failed`, { item_id: itemId, error: { message: 'Overloaded' } })
    else {
      say(`${ITEM}completed`, { item_id: itemId, transcript: spaced(text) })
      if (text) recognition.noteWritten(text)
      if (text) sentences += 1
    }
    itemId = randomUUID()
  }
  const listener = createListener({
    onText: (text) =>
      say(`${ITEM}text`, { item_id: itemId, text: spaced([...uncommitted, text].join(' ')), stash: '' }),
    onSentence(text) {
      if (isManual) uncommitted.push(text)
      else complete(text)
    },
  })
  let isReady = false
  socket.on('message', (data) => {
    const message = readMessage(data.toString())
    if (trouble().isSilent || !message) return
    if (message.type === 'session.update') {
      clock.setTimeout(() => {
        isReady = true
        say('session.updated')
      }, trouble().readyAfterMs ?? 0)
    } else if (!isReady) say('error', { error: { message: 'The session is not ready' } })
    else if (message.type === 'input_audio_buffer.append') {
      const bytes = Buffer.from(String(message.audio), 'base64')
      recognition.noteHeard(bytes.length)
      listener.hear(bytes)
    } else if (message.type === 'input_audio_buffer.commit' && isManual) {
      // Ending first moves the unfinished sentence into `uncommitted`, so that this commit
      // includes it. With "please water" and "my garden" waiting, the transcript is "please water
      // my garden"; empty sentences drop out.
      listener.end()
      complete(uncommitted.filter(Boolean).join(' '))
      uncommitted = []
    } else if (message.type === 'session.finish' && !isManual) {
      // The last sentence is completed within this call, so its transcript goes out before
      // `session.finished`.
      listener.end()
      say('session.finished')
    }
  })
}
