/*
 * Streams mono 16-bit sound from expo-audio's native module, which is looked up at each call, so a
 * build without it answers "unavailable" or "refused" instead of failing on import. `open`
 * attaches its listeners before it starts the stream; `stop` waits for one more buffer, then stops
 * the stream and releases everything.
 */
import type { PermissionResponse } from 'expo-audio'
import type { AudioStream } from 'expo-audio/build/AudioStream.types'
import { findNativeModule } from '../device/native-module'
import type { Microphone } from './microphone-types'

interface NativeAudio {
  AudioStream?: typeof AudioStream
  getRecordingPermissionsAsync(): Promise<PermissionResponse>
  requestRecordingPermissionsAsync(): Promise<PermissionResponse>
}
/** The library itself fails to load on a phone without its native part. */
const audio = () => findNativeModule<NativeAudio>('ExpoAudio')
const REFUSED = { granted: false }

const LAST_BUFFER_MS = 300

export const microphone: Microphone = {
  isAvailable: () => audio()?.AudioStream !== undefined,
  getPermission: async () => audio()?.getRecordingPermissionsAsync() ?? REFUSED,
  requestPermission: async () => audio()?.requestRecordingPermissionsAsync() ?? REFUSED,
  async open({ sampleRate, onBuffer, onEnded }) {
    const module = audio()
    if (!module?.AudioStream) throw new Error('This phone has no microphone stream')
    const stream = new module.AudioStream({ sampleRate, channels: 1, encoding: 'int16' })
    // `stop` puts its promise's resolver here, so that the next buffer handed on ends the wait.
    let onFilled = () => {}
    let isStopping = false
    const buffers = stream.addListener('audioStreamBuffer', ({ data, ...format }) => {
      onBuffer({ bytes: new Uint8Array(data), ...format })
      onFilled()
    })
    const status = stream.addListener('audioStreamStatus', ({ isStreaming }) => {
      // A stop that the app asked for also ends the streaming, and must not be reported as the
      // system's doing.
      if (!isStreaming && !isStopping) onEnded()
    })
    const release = () => {
      buffers.remove()
      status.remove()
      stream.release()
    }
    try {
      await stream.start()
    } catch (error) {
      // After a failed start the caller gets no handle, so nobody could release the stream later.
      release()
      throw error
    }
    return {
      async stop() {
        isStopping = true
        // The buffer that is being filled holds the last syllable; a stream that stops drops it.
        await new Promise<void>((resolve) => {
          onFilled = resolve
          // Whichever comes first counts, the buffer or 300 ms: a stream that delivers nothing
          // more can't hold up the stop.
          setTimeout(resolve, LAST_BUFFER_MS)
        })
        try {
          stream.stop()
        } finally {
          release()
        }
      },
    }
  },
}
