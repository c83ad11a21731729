/*
 * Sets up a world and a phone per case, fills it through the world's control, and times what the
 * page shows afterwards. The phone is slowed down only once the filling is over, and only in the
 * two cases that measure time; the third counts requests instead. Each case reduces its rounds to
 * one figure and reports it with a goal. Browsers and worlds stay open until all cases are done.
 */
import type { Page } from '@playwright/test'
import { afterAll, beforeAll, it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { median, reportFigure } from '../testing/figures'
import { shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

/*
 * What groups cost on a phone four times slower than this machine: a message that arrives where much was said before, the
 * same message in a long list of groups, and opening a group that was read before.
 */

const ROUNDS = 7
const TASK = /^Walk through all beds/

const ends: (() => Promise<void>)[] = []
beforeAll(async () => {
  // A value that is already set is kept, which saves the build; otherwise the app is built once
  // for all cases.
  process.env.ZEPHYN_WEB ||= await buildWebApp()
})
afterAll(async () => {
  for (const end of ends) await end()
})

async function startHome(groups: number) {
  const world = await startWorld({ SANDBOX_BEDS: '30' })
  const phone = await openPhone(world)
  // Registered before the groups are made, so a failure further down still leaves the browser and
  // the world to be closed at the end.
  ends.push(async () => {
    await phone.browser.close()
    await world.end()
  })
  const ids: string[] = []
  // Beds count from 1 while ids count from 0: ids[0] belongs to "Bed 1".
  for (let at = 1; at <= groups; at++) {
    const { groupId } = await world.control.addGroup({ name: `Bed ${at}`, people: ['ada', 'grace'] })
    await world.control.sayInGroup({ groupId, from: 'grace', text: `Hello from bed ${at}` })
    ids.push(groupId)
  }
  await signInByEmail(phone.page, world)
  return { world, ids, ...phone }
}
/**
 * The exact match matters for numbered texts: "Row 0, plant 100" must not be found inside a longer
 * one.
 */
const groupMessage = (page: Page, text: string) =>
  page
    .getByTestId(/^botGroup\.message\./)
    .getByText(text, { exact: true })
    .filter({ visible: true })

/** The requests to the chat service from now on. */
function countRequests(page: Page): () => number {
  let count = 0
  page.on('request', (request) => {
    if (new URL(request.url()).pathname.startsWith('/v1/conversation')) count += 1
  })
  return () => count
}

const anyGroup = (page: Page) => page.getByRole('button', { name: /^Bed \d/ }).first()

it('receives a message in a long history like in a short one', async () => {
  const figures = []
  for (const length of [100, 10_000]) {
    const { world, page, ids, slowDown } = await startHome(1)
    const [groupId = ''] = ids
    await page.goto(`/companions/groups/${groupId}`)
    await groupMessage(page, 'Hello from bed 1').waitFor()
    // In portions, as they would come: who misses too many reads the newest alone.
    for (let said = 0; said < length; said += 500) {
      // For 100 messages this is one portion of 100; for 10,000 it is twenty portions of 500, the
      // last one starting at 9500. Waiting for the last text of a portion keeps the page from
      // falling behind.
      const times = Math.min(500, length - said)
      await world.control.sayInGroup({ groupId, from: 'grace', text: `Row ${said}, plant`, times })
      await groupMessage(page, `Row ${said}, plant ${times}`).waitFor()
    }
    // After a reload both lengths start from a freshly loaded page, not from one that has just
    // taken in thousands of messages.
    await page.reload()
    await page.waitForTimeout(3_000)
    await slowDown()
    const times: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      const start = performance.now()
      // The clock also covers the control call, which is the same for both lengths.
      await world.control.sayInGroup({ groupId, from: 'grace', text: `News ${round}` })
      await groupMessage(page, `News ${round}`).waitFor()
      times.push(performance.now() - start)
      await page.waitForTimeout(1_000)
    }
    figures.push(median(times))
  }
  const [short = 0, long = 0] = figures
  console.log(`a message arrives after ${short.toFixed(0)} ms below 100, after ${long.toFixed(0)} ms below 10,000`)
  const name = 'groups: a message below 10,000 kept ones against 100'
  // A ratio, so the speed of the machine mostly cancels out: 300 ms against 200 ms gives 1.5, just
  // within the goal.
  reportFigure({ name, value: long / short, unit: '×', goal: '≤ 1.5' })
})

it('asks as much about one message with fifty groups as with five', async () => {
  const counts = []
  for (const groups of [5, 50]) {
    const { world, page, ids } = await startHome(groups)
    await anyGroup(page).waitFor()
    // Lets the requests of the start die down before the first count.
    await page.waitForTimeout(8_000)
    const rounds: number[] = []
    for (let round = 0; round < 5; round++) {
      const count = countRequests(page)
      await world.control.sayInGroup({ groupId: ids[0] ?? '', from: 'grace', text: `News ${round}` })
      await page.waitForTimeout(3_000)
      rounds.push(count())
    }
    // The list is also looked after at times of its own.
    counts.push(Math.min(...rounds))
  }
  const [few = 0, many = 0] = counts
  console.log(`${few} requests with 5 groups, ${many} with 50`)
  const name = 'groups: more requests for one message on home with 50 groups than with 5'
  reportFigure({ name, value: many - few, unit: 'requests', goal: '≤ 0' })
})

it('opens a known group after a start like a known task', async () => {
  const { page, slowDown } = await startHome(1)
  const open = {
    async group() {
      // The word boundary keeps "Bed 1" from matching "Bed 10".
      await page.getByRole('button', { name: /^Bed 1\b/ }).click()
      await groupMessage(page, 'Hello from bed 1').waitFor()
    },
    async task() {
      await page.getByRole('button', { name: TASK }).click()
      await shownMessages(page).getByText('Bed 30 is fine.').waitFor()
    },
  }
  // The first visit makes the group and the task known to the app, so the timed openings below do
  // not measure a first read.
  for (const first of Object.values(open)) {
    await first()
    await page.waitForTimeout(2_000)
    await page.goto('/')
  }
  await slowDown()
  const times = { group: [] as number[], task: [] as number[] }
  // Group and task take turns within a round, so a machine that gets slower along the way burdens
  // both alike. Each opening follows a full load of home, on which both buttons are awaited before
  // the clock starts.
  for (let round = 0; round < ROUNDS; round++)
    for (const kind of ['group', 'task'] as const) {
      await page.goto('/')
      await page.getByRole('button', { name: TASK }).waitFor()
      await anyGroup(page).waitFor()
      await page.waitForTimeout(2_000)
      const start = performance.now()
      await open[kind]()
      times[kind].push(performance.now() - start)
    }
  const [group, task] = [median(times.group), median(times.task)]
  console.log(`a group opens after ${group.toFixed(0)} ms, a task after ${task.toFixed(0)} ms`)
  const name = 'groups: opening a known group after a start, against a known task'
  reportFigure({ name, value: group / task, unit: '×', goal: '≤ 1.2' })
})
