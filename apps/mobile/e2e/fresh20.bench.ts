/*
 * Measures what opening the model sheet costs when a computer offers 30 models and when it offers
 * 3000. Both worlds are set up first and their phones stay open, then three rounds visit them in
 * turn. Each visit prints the wall time and the script time of one opening; the first round also
 * writes a CPU profile per count to /tmp. Nothing is asserted here, so the result is read from the
 * output.
 */
import { writeFileSync } from 'node:fs'
import { it } from 'vitest'
import { composerInput } from './composer-input'
import { shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

it('profile', async () => {
  const phones = []
  for (const count of [30, 3000]) {
    const world = await startWorld()
    const [desk] = await world.control.computers()
    await world.control.offerModels(desk?.deviceId ?? '', count)
    const { browser, page } = await openPhone(world)
    await signInByEmail(page, world)
    await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
    await shownMessages(page).getByText('Plants it does not know get three days.').waitFor()
    phones.push({ count, browser, page, world })
  }
  for (let round = 0; round < 3; round++) {
    for (const { count, page } of phones) {
      // Round 0 uses the page as the sign-in left it; later rounds start from a fresh load, so the
      // sheet is built anew.
      if (round) await page.reload()
      await shownMessages(page).getByText('Plants it does not know get three days.').waitFor()
      await composerInput(page).click()
      await page.getByTestId('session.modelPill').filter({ visible: true }).waitFor()
      await page.waitForTimeout(1_500)
      const cdp = await page.context().newCDPSession(page)
      await cdp.send('Profiler.enable')
      // The interval is in microseconds and has to be set before the profiler starts.
      await cdp.send('Profiler.setSamplingInterval', { interval: 500 })
      await cdp.send('Performance.enable', { timeDomain: 'threadTicks' })
      // ScriptDuration is a running total in seconds, so one opening is the difference of two
      // readings, times 1000 for milliseconds.
      const cpu = async () => (await cdp.send('Performance.getMetrics')).metrics.find((m) => m.name === 'ScriptDuration')?.value ?? 0
      if (round === 0) await cdp.send('Profiler.start')
      const before = await cpu()
      // Clicking and waiting inside the page keeps the round trips between the runner and the
      // browser out of the wall time.
      const ms = await page.evaluate(async () => {
        const frame = () => new Promise(requestAnimationFrame)
        const pills = [...document.querySelectorAll<HTMLElement>('[data-testid="session.modelPill"]')]
        const start = performance.now()
        pills.find((pill) => pill.checkVisibility())?.click()
        while (!document.querySelector('[data-testid^="session.modelSheet.model."]')) await frame()
        // The first model is in the document by now; one more frame lets the browser get to
        // drawing it.
        await frame()
        return performance.now() - start
      })
      const spent = (await cpu()) - before
      if (round === 0) writeFileSync(`/tmp/fresh20-${count}-new.cpuprofile`, JSON.stringify((await cdp.send('Profiler.stop')).profile))
      console.log(count, round, `wall ${ms.toFixed(0)} ms, script cpu ${(spent * 1000).toFixed(0)} ms`)
    }
  }
  for (const { browser, world } of phones) {
    await browser.close()
    await world.end()
  }
})
