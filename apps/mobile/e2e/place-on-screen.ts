import type { Locator } from '@playwright/test'
import { expect } from './world'

/** Positions are fractions of a pixel; the browser rounds them to its own liking. */
const ROUNDING = 1.5
const LOOKS_AT_REST = 5

const topOf = async (target: Locator) => (await target.boundingBox())?.y ?? Number.NaN

/** Where something stands once it stands still: a wheel scrolls smoothly, and what lies above may still unfold. */
export async function restingTop(target: Locator): Promise<number> {
  let top = Number.NaN
  let still = 0
  const look = async () => {
    // Between frames nothing moves, however long a busy machine takes for one.
    await target
      .page()
      .evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))))
    const now = await topOf(target)
    still = now === top ? still + 1 : 0
    top = now
    return still
  }
  await expect.poll(look, { intervals: [30] }).toBeGreaterThanOrEqual(LOOKS_AT_REST)
  return top
}

export async function expectTopAt(target: Locator, top: number): Promise<void> {
  await expect.poll(async () => Math.abs((await topOf(target)) - top)).toBeLessThanOrEqual(ROUNDING)
}
