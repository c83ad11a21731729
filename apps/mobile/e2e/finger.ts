import type { Page } from '@playwright/test'

/** A finger, which the browser may take for a scroll of its own. */
export async function touchScreen(page: Page) {
  const client = await page.context().newCDPSession(page)
  let at = { x: 0, y: 0 }
  // However slow the machine: a finger that rests is about to select text.
  let timestamp = Date.now() / 1_000
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd') => {
    timestamp += 0.016
    return client.send('Input.dispatchTouchEvent', { type, touchPoints: type === 'touchEnd' ? [] : [at], timestamp })
  }
  return {
    async down(x: number, y: number) {
      at = { x, y }
      await send('touchStart')
    },
    async moveTo(x: number, y: number, steps = 10) {
      const from = at
      for (let step = 1; step <= steps; step++) {
        at = { x: from.x + ((x - from.x) * step) / steps, y: from.y + ((y - from.y) * step) / steps }
        await send('touchMove')
      }
    },
    up: () => send('touchEnd'),
  }
}
