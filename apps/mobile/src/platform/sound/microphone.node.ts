import type { Microphone, MicrophoneOptions, Permission } from './microphone-types'

const SAMPLE_RATE = 16_000
const BUFFER_MS = 64

let recording: { samples: Int16Array; speed: number } | null = null
let permission: Permission = { granted: true }
let isOver = false
let open: MicrophoneOptions | null = null

/** What the microphone hears from its next opening on; silence follows. `speed` 10 plays ten seconds in one. */
export function playIntoMicrophone(samples: Int16Array | null, { speed = 1 } = {}): void {
  recording = samples && { samples, speed }
  isOver = false
}
export function allowMicrophone(granted: boolean): void {
  permission = { granted }
}
/** All of the recording has been heard, and a little silence after it. */
export const isRecordingOver = (): boolean => isOver
export const isMicrophoneOpen = (): boolean => open !== null

export const microphone: Microphone = {
  isAvailable: () => recording !== null,
  getPermission: async () => permission,
  requestPermission: async () => permission,
  async open(options) {
    const { samples, speed } = recording ?? { samples: new Int16Array(), speed: 1 }
    const size = (SAMPLE_RATE * BUFFER_MS) / 1_000
    let at = 0
    open = options
    isOver = false
    const timer = setInterval(() => {
      const part = new Int16Array(size)
      part.set(samples.subarray(at, at + size))
      at += size
      isOver = at > samples.length + size
      options.onBuffer({ bytes: new Uint8Array(part.buffer), sampleRate: SAMPLE_RATE, channels: 1 })
    }, BUFFER_MS / speed)
    return {
      async stop() {
        clearInterval(timer)
        open = null
      },
    }
  },
}
