/*
 * Drives the conversation input with a clock moved by hand and connections that record what they
 * hear. The helper numbers each chunk of sound, so a test can see that none is lost, doubled or
 * out of order. Segments are reported by the tests themselves, and the outcome is read from the
 * collected events and failure reasons.
 */
import { expect, test } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import { VoiceConversationInput } from './conversation-input'
import type {
  ConversationInputEvent,
  ConversationSegment,
  ConversationTranscriptionProvider,
} from './conversation-types'

const CHUNK_MS = 50
/**
 * A chunk is 800 samples, 50 ms at 16,000 Hz. Its first sample carries the number, and the rest
 * are loud or still.
 */
const sound = (marker: number, isLoud: boolean) =>
  new Uint8Array(Int16Array.from({ length: CHUNK_MS * 16 }, (_, at) => (at === 0 ? marker : isLoud ? 2_000 : 0)).buffer)

/** A conversation over connections that start after `startMs`. */
async function converse(startMs = 0) {
  const clock = new ManualClock()
  const events: ConversationInputEvent[] = []
  const failures: string[] = []
  const connections: { heard: number[]; report(segment: ConversationSegment): void; isOpen: boolean }[] = []
  let marker = 0
  const input = new VoiceConversationInput({
    clock,
    emit: (event) => events.push(event),
    failureDiagnostic: ({ reason }) => failures.push(reason),
    async createProvider(): Promise<ConversationTranscriptionProvider> {
      const connection = { heard: [] as number[], report: (_: ConversationSegment) => {}, isOpen: true }
      connections.push(connection)
      return {
        // Starting takes time on the manual clock, so sound can be sent before the connection
        // stands.
        start: () => new Promise((resolve) => void clock.setTimeout(resolve, startMs)),
        appendAudio: (pcm) => void connection.heard.push(new Int16Array(pcm.buffer)[0] as number),
        flushAudio: async () => {},
        onSegment(listener) {
          connection.report = listener
        },
        onEvent() {},
        async stop() {
          connection.isOpen = false
        },
      }
    },
  })
  const speak = async (ms: number, isLoud = true) => {
    for (let at = 0; at < ms; at += CHUNK_MS) {
      input.appendAudio(sound(++marker, isLoud))
      await clock.advance(CHUNK_MS)
    }
  }
  // Not awaited here: with the clock at rest this start would not complete.
  const started = input.start()
  await settle()
  return { clock, events, failures, connections, input, speak, started }
}

const all = (count: number) => Array.from({ length: count }, (_, at) => at + 1)

// The connection stands after 500 ms, so the first half of the 20 chunks has to wait and must
// still arrive first. The quiet is tried at 1,150 ms, too short, and at 1,450 ms, long enough.
test('what is said before the connection stands comes first, and an utterance ends with the quiet after it', async () => {
  const { clock, events, connections, speak, started, input } = await converse(500)
  await speak(1_000)
  await started
  expect(connections[0]?.heard).toEqual(all(20))
  connections[0]?.report({ id: 'a', text: 'water the', final: false })
  connections[0]?.report({ id: 'a', text: 'water the plants', final: true, audioEndMs: 1_000 })
  await speak(1_150, false)
  expect(events.some(({ type }) => type === 'utterance')).toBe(false)
  await speak(300, false)
  expect(events).toContainEqual({ type: 'utterance', id: '1', text: 'water the plants' })
  // A late report of what was handed over changes nothing.
  connections[0]?.report({ id: 'a', text: 'water the plant', final: true })
  expect(events.at(-1)).toEqual({ type: 'draft', text: '' })
  await input.stop()
  expect(clock.pending).toBe(0)
})

// Speech is still active here, so without the flag nothing would be handed over yet.
test('ended by hand it is handed over in the middle of a word', async () => {
  const { events, connections, speak, input } = await converse()
  await speak(400)
  connections[0]?.report({ id: 'a', text: 'stop', final: true })
  input.finishUtterance(true)
  await speak(50)
  expect(events).toContainEqual({ type: 'utterance', id: '1', text: 'stop' })
  await input.stop()
})

// The rotation is due at 150,200 ms on the clock and speech starts at 150,100, so the change falls
// into the middle of the words.
test('the next connection takes over without a gap', async () => {
  const { clock, connections, speak, input } = await converse(200)
  await clock.advance(200)
  await clock.advance(149_900)
  await speak(1_000)
  expect(connections.map(({ isOpen }) => isOpen)).toEqual([false, true])
  expect(connections.flatMap(({ heard }) => heard)).toEqual(all(20))
  await input.stop()
})

test.each([
  ['final_timeout', 0, { id: 'a', text: 'water', final: false }],
  ['transcript_limit', 0, { id: 'a', text: 'a'.repeat(16_001), final: true }],
  ['audio_buffer_overflow', 9_000, null],
] as const)('it ends with "%s" and the text so far', async (reason, startMs, segment) => {
  // With a start after 9,000 ms, 5,100 ms of sound have to wait, more than the 5,000 that 160,000
  // bytes hold.
  const { clock, events, failures, connections, speak } = await converse(startMs)
  await speak(100, false)
  if (segment) connections[0]?.report(segment)
  await speak(5_000, false)
  await clock.advance(10_000)
  expect(failures).toEqual([reason])
  expect(events.at(-1)).toEqual({ type: 'error', text: segment?.text ?? '' })
  // The tests do not call stop here, so the failure itself must have cleared the timers.
  expect(clock.pending).toBe(0)
})
