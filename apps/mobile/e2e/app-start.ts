import type { Page } from '@playwright/test'

/** From the beginning of the start until something is drawn, and the scripts that were read until then. */
export interface Start {
  ms: number
  scriptBytes: number
}

export const TASK = '[data-testid^="home.sessionInfo."]'

/** Notes when each of the selectors is drawn first. */
export const watch = (page: Page, selectors: string[]) =>
  page.addInitScript((wanted) => {
    // The browser would stop counting at 250 files.
    performance.setResourceTimingBufferSize(10_000)
    const starts: Record<string, Start> = {}
    const awaited = new Set(wanted)
    const look = () => {
      const picture = document.getElementById('start-picture')?.shadowRoot
      const drawn = [...awaited].filter(
        (selector) => document.querySelector(selector) ?? picture?.querySelector(selector),
      )
      for (const selector of drawn) awaited.delete(selector)
      if (Object.keys(starts).length < wanted.length) requestAnimationFrame(look)
      else Object.assign(window, { starts })
      if (drawn.length === 0) return
      const scripts = performance.getEntriesByType('resource').filter((file) => file.name.endsWith('.js'))
      const sizes = scripts.map((script) => (script as PerformanceResourceTiming).decodedBodySize)
      const scriptBytes = sizes.reduce((sum, size) => sum + size, 0)
      // The frame that was being made shows it, the next one begins when that is done.
      requestAnimationFrame((ms) => {
        for (const selector of drawn) starts[selector] = { ms, scriptBytes }
      })
    }
    look()
  }, selectors)

export async function start(page: Page): Promise<Record<string, Start>> {
  // What the last page does while it is being left is no part of the next one's beginning.
  await page.goto('about:blank')
  await page.goto('/')
  const started = await page.waitForFunction(() => (window as unknown as { starts?: Record<string, Start> }).starts)
  return (await started.jsonValue()) as Record<string, Start>
}
