/** The page has drawn some frames and has nothing else to do, however slow the machine is. */
const rest = async (ms) => {
  await new Promise((resolve) => setTimeout(resolve, ms))
  await new Promise((resolve) => {
    let frames = 20
    const next = () => {
      frames -= 1
      if (frames > 0) requestAnimationFrame(next)
      else if (typeof requestIdleCallback === 'undefined') resolve()
      else requestIdleCallback(() => resolve())
    }
    next()
  })
}
/** The app puts off what is not urgent by up to that. */
const PUT_OFF_MS = 1_000
const LOOKS = 4

/**
 * Splash screens, spinners and data on its way: the picture is taken when nothing has moved for a while. Null when that
 * doesn't happen in time.
 */
export async function untilStill(page, { patienceMs = 20_000, ...options } = {}) {
  const giveUpAt = performance.now() + patienceMs
  let last = await page.screenshot(options)
  for (let still = 0; still < LOOKS; still++) {
    if (performance.now() > giveUpAt) return null
    await page.evaluate(rest, still === LOOKS - 1 ? PUT_OFF_MS : 0)
    const next = await page.screenshot(options)
    if (!next.equals(last)) still = -1
    last = next
  }
  return last
}
