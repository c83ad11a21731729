/*
 * Turns a stream of 16-bit samples into growing text and finished sentences. Bytes are gathered
 * into hops of 10 ms; each hop goes to the word reader first and then through a loudness check
 * that measures speech and silence. A pause of 400 ms or a call of `end` closes the sentence. The
 * first word read from tones switches the made-up words off for the rest of the listener's life.
 */
import { createWordReader, HOP, SAMPLE_RATE, VOICE_RMS } from './word-tones.ts'

const SENTENCE_PAUSE_MS = 400
const HOP_MS = (HOP * 1_000) / SAMPLE_RATE
/** So long does a word take when nobody knows which it is. */
const STRANGE_WORD_MS = 350
const SAMPLE_WORDS = 'This is where your words will stand once a real service listens'.split(' ')

export interface Listener {
  hear(bytes: Uint8Array): void
  /** Nothing more will come. */
  end(): void
}

/** Writes down the words of the sample recordings; any other voice gets sample words, in step with its speech. */
export function createListener(told: { onText(text: string): void; onSentence(text: string): void }): Listener {
  let rest = new Uint8Array()
  let words: string[] = []
  let hasVoice = false
  let silenceMs = 0
  let strangeMs = 0
  let strangeWords = 0
  let isSample = false
  const add = (word: string) => {
    words.push(word)
    told.onText(words.join(' '))
  }
  const read = createWordReader((word) => {
    if (!isSample && word === '?') return
    isSample = true
    add(word)
  })
  const endSentence = () => {
    // Voice too short for a word still ends as a sentence, with empty text, so receivers must cope
    // with "".
    if (hasVoice) told.onSentence(words.join(' '))
    words = []
    hasVoice = false
    strangeMs = 0
  }
  function hearHop(hop: Int16Array): void {
    let energy = 0
    for (const sample of hop) energy += sample * sample
    read(hop)
    if (Math.sqrt(energy / hop.length) >= VOICE_RMS) {
      hasVoice = true
      silenceMs = 0
      strangeMs += HOP_MS
      // The first made-up word waits for 700 ms of voice, time enough for tones to be read. Taking
      // off 350 leaves 350, so the next one follows 350 ms later.
      if (!isSample && strangeMs >= STRANGE_WORD_MS * 2) {
        strangeMs -= STRANGE_WORD_MS
        add(SAMPLE_WORDS[strangeWords++ % SAMPLE_WORDS.length] as string)
      }
    } else {
      silenceMs += HOP_MS
      if (hasVoice && silenceMs >= SENTENCE_PAUSE_MS) endSentence()
    }
  }
  return {
    hear(bytes) {
      const all = new Uint8Array(rest.length + bytes.length)
      all.set(rest)
      all.set(bytes, rest.length)
      const samples = new Int16Array(all.buffer, 0, all.length >> 1)
      const whole = samples.length - (samples.length % HOP)
      for (let at = 0; at < whole; at += HOP) hearHop(samples.subarray(at, at + HOP))
      // With nothing left over from before, 2,048 bytes give six hops of 320 bytes; the other 128
      // wait for the next call, as an odd last byte would.
      rest = all.slice(whole * 2)
    },
    end: endSentence,
  }
}
