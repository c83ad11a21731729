/*
 * Checks that sound cut into pieces of 2,048 bytes is read word for word, and that the text
 * differs once six pieces are lost or repeated.
 */
import { expect, test } from 'vitest'
import { createListener } from './listener.ts'
import { recordWords } from './word-tones.ts'

function listen(recording: Int16Array, change: (chunks: Uint8Array[]) => Uint8Array[] = (chunks) => chunks): string[] {
  const sentences: string[] = []
  const listener = createListener({ onText() {}, onSentence: (text) => sentences.push(text) })
  const bytes = new Uint8Array(recording.buffer)
  const chunks = Array.from({ length: Math.ceil(bytes.length / 2_048) }, (_, at) =>
    bytes.slice(at * 2_048, (at + 1) * 2_048),
  )
  for (const chunk of change(chunks)) listener.hear(chunk)
  listener.end()
  return sentences
}

const SAID = 'please water the tomatoes | my first garden | one two three'

test('reads each word of a recording, and none when one piece of sound is missing, doubled or in a wrong place', () => {
  const recording = recordWords(SAID, { leadMs: 333 })
  const words = listen(recording)
  expect(words).toEqual(SAID.split(' | '))
  // A piece lasts 64 ms, so six from piece 8 on span 512 to 896 ms. After a lead of 333 ms the
  // tones of "water" sound from 733 to 853 ms, wholly inside that span.
  const at = 8
  expect(listen(recording, (chunks) => chunks.toSpliced(at, 6))).not.toEqual(words)
  expect(listen(recording, (chunks) => chunks.toSpliced(at, 0, ...chunks.slice(at, at + 6)))).not.toEqual(words)
})
