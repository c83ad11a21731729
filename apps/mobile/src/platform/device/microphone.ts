/*
 * Streams 16-bit mono sound from the microphone to the caller. `open` switches the audio mode to
 * recording, listens before it starts the stream, and returns a handle whose `stop` releases
 * everything again. A stream that ends by itself is reported through `onEnded`; one that was asked
 * to stop ends the wait in `stop` instead.
 */
import {
  AudioModule,
  getRecordingPermissionsAsync,
  requestRecordingPermissionsAsync,
  setAudioModeAsync,
} from 'expo-audio'
import type { Microphone } from './microphone-types'

const LAST_BUFFER_MS = 300

export const microphone: Microphone = {
  isAvailable: () => typeof AudioModule.AudioStream === 'function',
  getPermission: getRecordingPermissionsAsync,
  requestPermission: requestRecordingPermissionsAsync,
  async open({ sampleRate, onBuffer, onEnded }) {
    await setAudioModeAsync({ allowsRecording: true })
    const stream = new AudioModule.AudioStream({ sampleRate, channels: 1, encoding: 'int16' })
    let onStopped = () => {}
    let isStopping = false
    const buffers = stream.addListener('audioStreamBuffer', ({ data, ...format }) =>
      onBuffer({ bytes: new Uint8Array(data), ...format }),
    )
    const status = stream.addListener('audioStreamStatus', ({ isStreaming }) => {
      if (isStreaming) return
      if (isStopping) onStopped()
      else onEnded()
    })
    const release = () => {
      buffers.remove()
      status.remove()
      stream.release()
    }
    try {
      await stream.start()
    } catch (error) {
      // The caller gets no handle when the start fails, so listeners and stream are released here.
      release()
      throw error
    }
    return {
      async stop() {
        isStopping = true
        // The buffer that is being filled still comes: it holds the last syllable.
        await new Promise<void>((resolve) => {
          // Status event and timer race, and the later one changes nothing: the wait lasts about
          // 300 ms at most.
          onStopped = resolve
          setTimeout(resolve, LAST_BUFFER_MS)
          stream.stop()
        }).catch(() => undefined)
        release()
        await setAudioModeAsync({ allowsRecording: false }).catch(() => undefined)
      },
    }
  },
}
