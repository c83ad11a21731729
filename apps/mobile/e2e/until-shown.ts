/*
 * Measures inside the page, so the time for messages between the test and the browser isn't
 * counted.
 */
import type { Page } from '@playwright/test'

/** From the tap on what the selector finds until the conversation in front holds the text. */
export const untilShown = (page: Page, selector: string, text: string) =>
  page.evaluate(
    async ([selector, text]) => {
      const frame = () => new Promise(requestAnimationFrame)
      // Several screens can hold the same element. The one in front is the one that is hit at its
      // own centre.
      const inFront = (found: string) =>
        [...document.querySelectorAll<HTMLElement>(found)].find((element) => {
          const { x, y, width, height } = element.getBoundingClientRect()
          return element.contains(document.elementFromPoint(x + width / 2, y + height / 2))
        })
      const start = performance.now()
      inFront(selector)?.click()
      // The frame after the loop lets the browser paint the text before the time is taken.
      while (!inFront('[data-testid="session.messages"]')?.textContent?.includes(text)) await frame()
      await frame()
      return performance.now() - start
    },
    [selector, text] as const,
  )
