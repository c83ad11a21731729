import type { Locator } from '@playwright/test'

/** How far the end of a list lies below it, at the worst, as the frames are drawn, until one of the limits is reached. */
export const watchListEnd = (list: Locator, limits: { frames?: number; growths?: number; ms?: number }) =>
  list.evaluate(async (area, { frames = Infinity, growths = Infinity, ms = Infinity }) => {
    const seen = { frames: 0, growths: 0, farthest: 0 }
    const until = performance.now() + ms
    let height = area.scrollHeight
    while (seen.frames < frames && seen.growths < growths && performance.now() < until) {
      // An intersection is measured just as the frame is drawn.
      const hidden = await new Promise<number>((measured) => {
        const observer = new IntersectionObserver(
          ([content]) => {
            observer.disconnect()
            measured(content?.rootBounds ? content.boundingClientRect.bottom - content.rootBounds.bottom : 0)
          },
          { root: area },
        )
        if (area.firstElementChild) observer.observe(area.firstElementChild)
      })
      seen.frames++
      seen.farthest = Math.max(seen.farthest, hidden)
      if (area.scrollHeight > height) seen.growths++
      height = area.scrollHeight
    }
    return seen
  }, limits)
