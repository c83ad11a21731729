/*
 * Pins down the frame bytes, the reading of damaged frames, and the rules for settled and rejoined
 * text. Encoder and decoder are checked against literal bytes as well as against each other, so a
 * mistake they shared would still show.
 */
import { expect, test } from 'vitest'
import { decodeVolcengineMessage, encodeVolcengineAudioOnlyRequest, encodeVolcengineRequest } from './frames'
import {
  definiteVolcengineTranscriptPrefix,
  getVolcengineTranscriptConfirmation,
  mergeRecoveredTranscript,
} from './transcript'

test('frames begin as the service expects them, and damaged ones give what they hold', () => {
  const sound = new Uint8Array(64)
  const start = (frame: Uint8Array) => [...frame.slice(0, 8)]
  expect(start(encodeVolcengineAudioOnlyRequest(sound, 2))).toEqual([0x11, 0x21, 1, 0, 0, 0, 0, 2])
  // A negative number alone turns the flags to 3. It is written in two's complement, where -58
  // ends in 256 - 58 = 198, which is 0xc6.
  expect(start(encodeVolcengineAudioOnlyRequest(sound, -58))).toEqual([0x11, 0x23, 1, 0, 0xff, 0xff, 0xff, 0xc6])
  const answer = encodeVolcengineRequest({
    ...{ messageType: 9, flags: 3, sequence: -4, serialization: 1, compression: 1 },
    payload: new TextEncoder().encode('{"result":{"text":"你好"}}'),
  })
  expect(decodeVolcengineMessage(answer)).toMatchObject({ sequence: -4, payload: { result: { text: '你好' } } })
  // The cut leaves fewer payload bytes than the length field promises, so the payload is dropped
  // while the sequence number before it survives.
  expect(decodeVolcengineMessage(answer.slice(0, -5))).toEqual({ messageType: 9, flags: 3, sequence: -4 })
  // Type 15 carries an error code where other frames may have a sequence number; the zero length
  // after it means no message.
  expect(decodeVolcengineMessage(Uint8Array.of(0x11, 0xf0, 0, 0, 0, 0, 0, 7, 0, 0, 0, 0)).payload).toEqual({ code: 7 })
  expect(decodeVolcengineMessage(Uint8Array.of(1, 2, 3))).toEqual({ messageType: 0, flags: 0 })
})

test('only what the service has settled counts as settled', () => {
  const said = (second: boolean) => ({
    result: {
      text: 'One two. Three',
      utterances: [
        { text: 'One two.', definite: true, end_time: 900 },
        { text: 'Three', definite: second, end_time: 1_500 },
      ],
    },
  })
  expect(getVolcengineTranscriptConfirmation(said(true), 'One two. Three')).toEqual({ confirmed: true, endMs: 1_500 })
  // One open utterance is enough to take back the whole confirmation, so even the 900 of the first
  // is not reported.
  expect(getVolcengineTranscriptConfirmation(said(false), 'One two. Three')).toEqual({ confirmed: false, endMs: 0 })
  expect(definiteVolcengineTranscriptPrefix(said(false), 'One two. Three')).toBe('One two.')
})

// In the first row 'wor' overlaps but would cut 'world' in two, so both texts stay whole. Chinese
// has no such word edges, so a single shared character is joined.
test.each([
  ['hello wor', 'world peace', 'hello wor world peace'],
  ['hello', 'hello world', 'hello world'],
  ['今天天气', '气很好', '今天天气很好'],
  ['one two', 'two three', 'one two three'],
])('"%s" goes on with "%s"', (earlier, later, whole) => {
  expect(mergeRecoveredTranscript(earlier, later)).toBe(whole)
})
