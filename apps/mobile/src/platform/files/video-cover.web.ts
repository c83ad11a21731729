import { addressOfFile } from './files.web'
import { COVER_QUALITY, COVER_SIDE, type VideoCover } from './video-cover-types'

export const videoCover: VideoCover = async (url, signal) => {
  const film = document.createElement('video')
  try {
    film.muted = true
    film.preload = 'auto'
    // Without the site's leave its frames can't be read.
    film.crossOrigin = 'anonymous'
    film.src = url.startsWith('file:') ? await addressOfFile(url) : url
    await new Promise((resolve, reject) => {
      film.onloadeddata = resolve
      film.onerror = reject
      signal.addEventListener('abort', reject, { once: true })
    })
    const scale = Math.min(1, COVER_SIDE / film.videoWidth, COVER_SIDE / film.videoHeight)
    const canvas = document.createElement('canvas')
    canvas.width = Math.max(1, Math.round(film.videoWidth * scale))
    canvas.height = Math.max(1, Math.round(film.videoHeight * scale))
    canvas.getContext('2d')?.drawImage(film, 0, 0, canvas.width, canvas.height)
    return { uri: canvas.toDataURL('image/jpeg', COVER_QUALITY), width: canvas.width, height: canvas.height }
  } finally {
    film.removeAttribute('src')
    film.load()
  }
}
