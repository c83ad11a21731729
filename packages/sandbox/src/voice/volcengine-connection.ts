/*
 * Speaks a binary protocol over one socket: a full request comes first, then numbered audio
 * frames, the last of them marked. Audio goes to the listener, whose text is kept in `utterances`,
 * and each change sends the whole list again. `sequence` counts the frames accepted so far and is
 * also the number on each answer. The marked frame ends the listener and brings a final answer.
 */
import { gunzipSync, gzipSync } from 'node:zlib'
import type { WebSocket } from 'ws'
import { createListener } from './listener.ts'
import type { Recognition } from './recognition.ts'
import { SAMPLE_RATE } from './word-tones.ts'

const [FULL_REQUEST, AUDIO, RESPONSE, FAILURE] = [1, 2, 9, 15]
const [NUMBERED, LAST] = [1, 3]

/** Null for a frame that is shorter than it says. */
function readFrame(frame: Buffer): { type: number; flags: number; sequence: number; payload: Buffer } | null {
  if (frame.length < 8) return null
  const [, kind = 0, form = 0] = frame
  const flags = kind & 15
  // Byte 1 holds the type in its upper four bits and the flags in its lower four. With flags 0 the
  // size is at byte 4 and the payload at 8; otherwise a sequence number takes bytes 4 to 7 and
  // both move back by four.
  const at = flags === 0 ? 4 : 8
  // No payload has length -1, so a frame too short to hold its size fails the comparison below, as
  // does one longer than it says.
  const size = frame.length < at + 4 ? -1 : frame.readUInt32BE(at)
  const payload = frame.subarray(at + 4)
  if (payload.length !== size) return null
  // An unnumbered frame counts as number 1 and is therefore accepted only as the first.
  const sequence = flags === 0 ? 1 : frame.readInt32BE(4)
  return { type: kind >> 4, flags, sequence, payload: (form & 15) === 1 ? gunzipSync(payload) : payload }
}

function answer(sequence: number, flags: number, body: object): Buffer {
  const payload = gzipSync(JSON.stringify(body))
  const head = Buffer.alloc(12)
  head.set([0x11, RESPONSE * 16 + flags, 0x11, 0])
  head.writeInt32BE(sequence, 4)
  head.writeUInt32BE(payload.length, 8)
  return Buffer.concat([head, payload])
}

function refusal(code: number, message: string): Buffer {
  const head = Buffer.alloc(12)
  head.set([0x11, FAILURE * 16, 0x10, 0])
  head.writeInt32BE(code, 4)
  // Counts characters, which equals the bytes sent only while a message is plain ASCII, as those
  // used here are.
  head.writeUInt32BE(message.length, 8)
  return Buffer.concat([head, Buffer.from(message)])
}

/** Recognition in binary frames: each answer holds all that was said, and which of it is certain. */
export function serveVolcengine(socket: WebSocket, recognition: Recognition): void {
  const { trouble } = recognition
  const utterances: { text: string; definite: boolean; end_time: number }[] = []
  let heardMs = 0
  let sequence = 0
  const say = (flags: number) => {
    const text = utterances.map((utterance) => utterance.text).join(' ')
    if (socket.readyState === socket.OPEN) socket.send(answer(sequence, flags, { result: { text, utterances } }))
  }
  const write = (text: string, definite: boolean) => {
    // An interim text gives way to its successor: "please", then "please water", then the definite
    // sentence fill one place. The interim text of a failed sentence stays until the next write
    // removes it.
    if (utterances.at(-1)?.definite === false) utterances.pop()
    if (text) utterances.push({ text, definite, end_time: Math.round(heardMs) })
    say(NUMBERED)
  }
  const listener = createListener({
    onText: (text) => write(text, false),
    onSentence(text) {
      if (recognition.takeFailure()) {
        socket.send(refusal(55_000_031, 'Server busy'))
        return
      }
      write(text, true)
      if (text) recognition.noteWritten(text)
    },
  })
  socket.on('message', (data) => {
    const frame = readFrame(data as Buffer)
    if (trouble().isSilent) return
    // The last frame carries its number negated: after frames 1 and 2 it must be -3. A refused
    // frame leaves `sequence` alone, so the same number is still expected.
    const expected = frame?.flags === LAST ? -(sequence + 1) : sequence + 1
    const isKnown = frame?.type === (sequence === 0 ? FULL_REQUEST : AUDIO)
    if (!frame || !isKnown || frame.sequence !== expected) {
      socket.send(refusal(45_000_001, 'Unexpected frame'))
      return
    }
    sequence += 1
    if (frame.type === FULL_REQUEST) return
    recognition.noteHeard(frame.payload.length)
    // Added before the listener hears the frame, so `end_time` is the end of the frame in which
    // the text was read. 3,200 bytes add 100 ms.
    heardMs += (frame.payload.length / 2 / SAMPLE_RATE) * 1_000
    listener.hear(frame.payload)
    if (frame.flags !== LAST) return
    // Ending may still write a last sentence, which the final answer then has to contain.
    listener.end()
    say(LAST)
  })
}
