import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { waveFile } from 'computer/node/samples/wave-file'
import { SAMPLE_RATE } from 'sandbox/recordings'

/** Chromium with a microphone that hears this recording, from its beginning at each opening. */
export function microphoneHears(samples: Int16Array) {
  const file = join(mkdtempSync(join(tmpdir(), 'zephyn-voice-')), 'speech.wav')
  writeFileSync(file, waveFile(new Uint8Array(samples.buffer), SAMPLE_RATE))
  return {
    permissions: ['microphone'],
    launchOptions: {
      executablePath: process.env.CHROMIUM_PATH ?? '/usr/bin/chromium',
      args: ['--use-fake-device-for-media-stream', `--use-file-for-fake-audio-capture=${file}%noloop`],
    },
  }
}

/** Some seconds of a voice: "ada" or "ben". */
export function voiceOf(name: string): Int16Array {
  const bytes = readFileSync(new URL(`../../../packages/sandbox/assets/voices/${name}.pcm`, import.meta.url))
  return new Int16Array(bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + bytes.length))
}
