import { ImageManipulator, SaveFormat } from 'expo-image-manipulator'
import { createVideoPlayer } from 'expo-video'
import { addressForView } from '../network/plain-http'
import { files } from './files'
import { COVER_QUALITY, COVER_SIDE, type VideoCover } from './video-cover-types'

export const videoCover: VideoCover = async (url, signal) => {
  const held: { release(): void }[] = []
  const hold = <Held extends { release(): void }>(one: Held): Held => {
    held.unshift(one)
    return one
  }
  try {
    signal.throwIfAborted()
    const player = hold(createVideoPlayer(null))
    player.muted = true
    await player.replaceAsync(addressForView(url))
    signal.throwIfAborted()
    const [frame] = await player.generateThumbnailsAsync(0, { maxWidth: COVER_SIDE, maxHeight: COVER_SIDE })
    if (!frame) return null
    const image = hold(await hold(ImageManipulator.manipulate(hold(frame))).renderAsync())
    const saved = await image.saveAsync({ format: SaveFormat.JPEG, compress: COVER_QUALITY, base64: true })
    await files.remove(saved.uri).catch(() => undefined)
    const { base64, width, height } = saved
    return base64 ? { uri: `data:image/jpeg;base64,${base64}`, width, height } : null
  } finally {
    for (const one of held) one.release()
  }
}
