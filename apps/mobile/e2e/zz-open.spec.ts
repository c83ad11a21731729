/*
 * Measures how long the sheet of models takes to open with 3,000 models on offer, and then records
 * what still changes in it while nobody touches it. The models are offered before signing in, and
 * the processor is slowed only once the task is shown. The profiler runs around the opening alone;
 * full speed returns before the sheet is watched.
 */
import { writeFileSync } from 'node:fs'
import { composerInput } from './composer-input'
import { shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { test } from './world'
test('open', async ({ page, world }) => {
  const [desk] = await world.control.computers()
  await world.control.offerModels(desk?.deviceId ?? '', 3000)
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await shownMessages(page).getByText('Plants it does not know get three days.').waitFor()
  const cdp = await page.context().newCDPSession(page)
  await cdp.send('Emulation.setCPUThrottlingRate', { rate: 4 })
  await composerInput(page).click()
  await page.getByTestId('session.modelPill').filter({ visible: true }).waitFor()
  await page.waitForTimeout(1500)
  await cdp.send('Profiler.enable')
  // The interval is in microseconds, so this takes a sample every half millisecond.
  await cdp.send('Profiler.setSamplingInterval', { interval: 500 })
  await cdp.send('Profiler.start')
  // Click and clock both run inside the page, so the way between the test and the browser is not
  // counted.
  const took = await page.evaluate(async () => {
    const frame = () => new Promise(requestAnimationFrame)
    const pills = [...document.querySelectorAll<HTMLElement>('[data-testid="session.modelPill"]')]
    const start = performance.now()
    pills.find((pill) => pill.checkVisibility())?.click()
    while (!document.querySelector('[data-testid^="session.modelSheet.model."]')) await frame()
    // A frame callback runs before its frame is painted. One more frame therefore includes the
    // painting of the first rows.
    await frame()
    return performance.now() - start
  })
  const { profile } = await cdp.send('Profiler.stop')
  // The folder must exist already, as `writeFileSync` does not create it.
  writeFileSync('/tmp/m21/open.cpuprofile', JSON.stringify(profile))
  console.log('opened after', took)
  await cdp.send('Emulation.setCPUThrottlingRate', { rate: 1 })
  await page.waitForTimeout(6000)
  const changes = await page.evaluate(async () => {
    const seen: string[] = []
    const observer = new MutationObserver((records) => {
      // Text nodes have no `getAttribute`, and many elements have no test id. Both are described
      // by the first 120 characters of the element around them.
      for (const r of records) seen.push(`${Math.round(performance.now())} ${r.type} ${r.attributeName ?? ''} ${(r.target as Element).getAttribute?.('data-testid') ?? r.target.parentElement?.outerHTML.slice(0, 120)} ${r.oldValue ?? ''} +${r.addedNodes.length} -${r.removedNodes.length}`)
    })
    observer.observe(document.querySelector('[data-testid="session.modelSheet"]') as Element, { subtree: true, childList: true, characterData: true, attributes: true, attributeOldValue: true })
    await new Promise((resolve) => setTimeout(resolve, 35000))
    return seen
  })
  console.log(changes.length, changes.slice(0, 40).join('\n'))
})
