/**
 * Sample recordings say each word twice: once for people's ears, as a hum, and once as three short tones that tell which
 * word it is. What was lost, doubled or swapped on the way shows in the text that is read from them.
 */
export const SAMPLE_RATE = 16_000
/** As loud as somebody who speaks. */
export const VOICE_RMS = 300

const SYNC_HZ = 4_800
const TONES_HZ = [5_200, 5_400, 5_600, 5_800, 6_000, 6_200, 6_400, 6_600]
const TONE_MS = 40
const WORD_MS = 300
const GAP_MS = 60

export const WORDS = [
  ...'please water the tomatoes and then check whether seedlings need more light or less of it'.split(' '),
  ...'add a test for dry days when nobody is home so that we know early enough what to do'.split(' '),
  ...'my name garden window rain sun cold warm morning evening today tomorrow first last one two three'.split(' '),
].filter((word, at, all) => all.indexOf(word) === at)
if (WORDS.length > TONES_HZ.length ** 2) throw new Error('There are more words than codes')

const samplesIn = (ms: number) => Math.round((ms * SAMPLE_RATE) / 1_000)

/** A recording of these words; "|" is a pause that ends a sentence. Any word of `WORDS` will do. */
export function recordWords(text: string, { leadMs = 0, pitch = 120 } = {}): Int16Array {
  const parts: Int16Array[] = [new Int16Array(samplesIn(leadMs))]
  for (const word of text.split(/\s+/).filter(Boolean)) {
    parts.push(word === '|' ? new Int16Array(samplesIn(700)) : recordWord(word, pitch))
  }
  const recording = new Int16Array(parts.reduce((sum, { length }) => sum + length, 0))
  let at = 0
  for (const part of parts) {
    recording.set(part, at)
    at += part.length
  }
  return recording
}

function codeOf(word: string): number[] {
  const index = WORDS.indexOf(word)
  if (index < 0) throw new Error(`"${word}" is none of the words that the recordings know`)
  return [SYNC_HZ, TONES_HZ[index >> 3], TONES_HZ[index & 7]] as number[]
}

/** Somebody's speech with the tones of these words in it, from its beginning on: what is silenced takes them along. */
export function markSpeech(speech: Int16Array, text: string): Int16Array {
  const marked = Int16Array.from(speech)
  for (const [place, word] of text.split(' ').entries()) {
    for (const [part, hertz] of codeOf(word).entries()) {
      const from = samplesIn(100 + place * (WORD_MS + GAP_MS) + part * TONE_MS)
      for (let at = 0; at < samplesIn(TONE_MS) && from + at < marked.length; at++) {
        const tone = 2_000 * Math.sin((2 * Math.PI * hertz * (from + at)) / SAMPLE_RATE)
        marked[from + at] = Math.max(-32_768, Math.min(32_767, (marked[from + at] as number) + Math.round(tone)))
      }
    }
  }
  return marked
}

function recordWord(word: string, pitch: number): Int16Array {
  const code = codeOf(word)
  const samples = new Int16Array(samplesIn(WORD_MS + GAP_MS))
  for (let at = 0; at < samplesIn(WORD_MS); at++) {
    const seconds = at / SAMPLE_RATE
    const swell = Math.sin((Math.PI * at) / samplesIn(WORD_MS)) ** 0.5
    let hum = 0
    for (let harmonic = 1; harmonic <= 12; harmonic++)
      hum += Math.sin(2 * Math.PI * pitch * harmonic * seconds) / harmonic
    const tone = code[Math.floor((at - samplesIn(TONE_MS)) / samplesIn(TONE_MS))]
    samples[at] = Math.round(
      3_000 * swell * hum + (tone === undefined ? 0 : 2_500 * Math.sin(2 * Math.PI * tone * seconds)),
    )
  }
  return samples
}

const HOP_MS = 10
export const HOP = samplesIn(HOP_MS)
const WINDOW = 2 * HOP

function power(samples: Int16Array, hertz: number): number {
  const turn = 2 * Math.cos((2 * Math.PI * hertz) / SAMPLE_RATE)
  let last = 0
  let before = 0
  for (const sample of samples) [last, before] = [sample + turn * last - before, last]
  return Math.sqrt(Math.max(0, last * last + before * before - turn * last * before)) / samples.length
}

/** Which tone sounds: -1 for the first of a word, null for none that stands out. */
function toneIn(samples: Int16Array): number | null {
  const powers = [SYNC_HZ, ...TONES_HZ].map((hertz) => power(samples, hertz))
  const loudest = Math.max(...powers)
  const at = powers.indexOf(loudest)
  const next = Math.max(...powers.filter((_, other) => other !== at))
  return loudest > 60 && loudest > 1.6 * next ? at - 1 : null
}

/** Reads the words as their tones go by; one that was damaged on the way reads "?". */
export function createWordReader(onWord: (word: string) => void) {
  let window = new Int16Array(WINDOW)
  let heard: (number | null)[] | null = null
  let last: number | null = null
  return function hear(hop: Int16Array): void {
    const next = new Int16Array(WINDOW)
    next.set(window.subarray(HOP))
    next.set(hop, HOP)
    window = next
    const tone = toneIn(window)
    if (!heard) {
      // A crackle sounds like every tone, but not for long.
      if (tone === -1 && last === -1) heard = []
      last = tone
      return
    }
    if (heard.length === 0 && tone === -1) return
    heard.push(tone)
    // Seven windows after the first tone cover the two others.
    if (heard.length < 8) return
    const most = (tones: (number | null)[]) => {
      const clear = tones.filter((one): one is number => one !== null && one >= 0)
      return clear.toSorted((a, b) => clear.filter((c) => c === b).length - clear.filter((c) => c === a).length)[0]
    }
    const high = most(heard.slice(0, 3))
    const low = most(heard.slice(4, 7))
    heard = last = null
    onWord(high === undefined || low === undefined ? '?' : (WORDS[high * 8 + low] ?? '?'))
  }
}
