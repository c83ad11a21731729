import type { ViewerCommand } from '../viewer-messages'

interface FloatingPictureOptions {
  video: HTMLVideoElement
  button: HTMLElement
  /** Whether the browser could show it over other windows, and does. */
  tell: (state: { ready: boolean; active: boolean }) => void
}

/**
 * The screen in a small window over others. Browsers open one only for a touch on this very page, so the button is here
 * and the app hears of it afterwards.
 */
export function createFloatingPicture({ video, button, tell }: FloatingPictureOptions) {
  let isAllowed = false
  let isPlaying = false
  const isActive = () => document.pictureInPictureElement === video
  const report = () => {
    const ready = isPlaying && document.pictureInPictureEnabled === true
    button.hidden = !ready || !isAllowed || isActive()
    tell({ ready, active: isActive() })
  }
  button.addEventListener('click', () => void video.requestPictureInPicture().catch(report))
  video.addEventListener('enterpictureinpicture', report)
  video.addEventListener('leavepictureinpicture', report)
  return {
    setPlaying(playing: boolean): void {
      isPlaying = playing
      report()
    },
    allow({ enabled, label }: Extract<ViewerCommand, { type: 'pipPolicy' }>): void {
      isAllowed = enabled
      button.setAttribute('aria-label', label)
      report()
    },
    end(): void {
      if (isActive()) void document.exitPictureInPicture().catch(() => undefined)
    },
  }
}
