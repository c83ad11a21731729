/*
 * Runs the app's program in simulated phones that are ended and started again over the same
 * folder, while the control decides which update is offered. One test follows a package through a
 * broken and a damaged download, the other follows scripts that crash at their start and the
 * return to the embedded ones.
 */
import { writeFile } from 'node:fs/promises'
import type { Browser, TestInfo } from '@playwright/test'
import { Phone, type PhoneOptions } from './phone/phone'
import { readProgram } from './phone/program/read-program'
import { expect, test, type World } from './world'

// The program is built first.
test.setTimeout(300_000)

async function bringPhone(browser: Browser, { origin, control }: World, info: TestInfo) {
  const program = await readProgram()
  const updates = await control.offerUpdates({})
  const start = (more: Partial<PhoneOptions> = {}) =>
    new Phone({ program, browser, origin, updates, folder: info.outputPath('phone'), ...more })
  return { program, start }
}

test('a package that broke off goes on after a restart; a damaged one is loaded anew', async ({
  browser,
  world,
}, info) => {
  const { start } = await bringPhone(browser, world, info)
  await world.control.offerUpdates({ package: { version: '1.1.0', buildNumber: 2 }, breakOffAt: 0.4 })
  const phone = start()
  // The break at 0.4 leaves 80,000 bytes, so the whole package has 200,000.
  await expect.poll(() => phone.updates.packageBytes).toBe(80_000)
  await phone.end()

  await world.control.offerUpdates({ damaged: true })
  const again = start()
  await again.tap('Install Update')
  // Each entry is the byte a download began at: the first goes on at 80,000. After the damaged
  // package, the retry begins at 0.
  expect(again.updates.downloads).toEqual([80_000])
  await again.see(/^Update didn.t finish$/)
  expect(again.updates.installed).toEqual([])
  await again.tap('Retry Update')
  await expect.poll(() => again.updates.installed).toEqual(['1.1.0'])
  expect(again.updates.downloads).toEqual([80_000, 0])
  expect([phone, again].flatMap(({ problems }) => problems)).toEqual([])
  await again.end()
})

test('scripts that fail at their start are tried twice; then the old ones run, until good ones come', async ({
  browser,
  world,
}, info) => {
  const { program, start } = await bringPhone(browser, world, info)
  const scripts = async (name: string, text: string) => {
    const file = info.outputPath(`${name}.js`)
    await writeFile(file, text)
    // The name becomes the end of the id, "bad" giving 000000000bad, so it may hold only
    // hexadecimal digits.
    return { id: `00000000-0000-4000-8000-${name.padStart(12, '0')}`, file }
  }
  const bad = await scripts('bad', 'throw new Error("broken")')
  await world.control.offerUpdates({ scripts: bad })
  // Each attempt takes two phones: one fetches the scripts and asks for a restart, the next one
  // runs them and fails to open.
  for (const _attempt of [1, 2]) {
    const phone = start()
    await expect.poll(() => phone.updates.wantsRestart).toBe(true)
    await phone.end()
    const broken = start()
    expect([broken.isAppOpen, broken.updates.runs]).toEqual([false, bad.id])
  }
  const third = start()
  await third.see('login.usePassword')
  // After two failures the embedded scripts run, and the bad ones, though still offered, no longer
  // ask for a restart.
  expect([third.updates.runsEmbedded, third.updates.wantsRestart]).toEqual([true, false])
  await third.end()

  const good = await scripts('900d', program)
  await world.control.offerUpdates({ scripts: good })
  const fourth = start()
  await expect.poll(() => fourth.updates.wantsRestart).toBe(true)
  await fourth.end()
  const last = start()
  await last.see('login.usePassword')
  expect(last.updates.runs).toBe(good.id)
  expect([third, fourth, last].flatMap(({ problems }) => problems)).toEqual([])
  await last.end()
})
