/*
 * Follows a message from the moment it is sent until the computer has it: across an absence and a
 * reload, through the change from pending to delivered, and out of the queue again. `watchLooks`
 * runs inside the page and collects the message's looks on `window`, where the test reads them at
 * the end. It has to be started before the message is sent, and while the anchor message is
 * already there.
 */
import type { Page } from '@playwright/test'
import { send, shownMessages } from './conversation'
import { untilKept } from './kept-on-device'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('what is sent while the computer is away arrives in order, also after the app was closed', async ({
  page,
  world,
}) => {
  const { control } = world
  const conversation = shownMessages(page)
  const sent = ['Fail first', 'Fail second', 'Fail third']
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect(conversation.getByText('Plants it does not know get three days.')).toBeVisible()
  // The next start, with no computer there, knows the task by it.
  await untilKept(page, 'key-value', 'zqt.mobileHomeListCache.v2.')

  const computers = await control.computers()
  // With no computer left running, nothing can be delivered before the reload, so the messages
  // have to survive it on the device.
  for (const { deviceId } of computers) await control.stopComputer(deviceId)
  for (const text of sent) {
    await send(page, text)
    await expect(conversation.getByText(text)).toBeVisible()
  }
  await expect(page.getByTestId('pendingSend.status.waiting')).toHaveCount(sent.length)

  await page.reload()
  await expect(page.getByTestId('message.pendingSend')).toHaveCount(sent.length)
  for (const { deviceId } of computers) await control.startComputer(deviceId)
  await expect(page.getByTestId('message.pendingSend')).toHaveCount(0)
  // The filter leaves out bubbles that were there before. Comparing with the list checks number
  // and order together, so a doubled or overtaken message fails.
  await expect(conversation.getByTestId('message.userBubble').filter({ hasText: /^Fail/ })).toHaveText(sent)
})

/** Every look that a message has from its first frame on: how often it is there, how far below `above`, how high. */
const watchLooks = (page: Page, sent: string, above: string) =>
  page.evaluate(
    ([sent, above]) => {
      // A set keeps a repeated look once, so its size tells how many different looks there were,
      // not how many frames.
      const looks = new Set<string>()
      const find = (text: string) =>
        [...document.querySelectorAll('[data-testid="message.userBubble"]')].filter((it) => it.textContent === text)
      const look = () => {
        const [anchor] = find(above as string)
        const bubbles = find(sent as string)
        const places = bubbles.map((bubble) => {
          let row = bubble
          // Climbs until the parent also holds the anchor. The row is then the largest element
          // around this message alone, and its height includes what stands beside or below the
          // bubble.
          while (row.parentElement && !row.parentElement.contains(anchor as Element)) row = row.parentElement
          const { top, left } = bubble.getBoundingClientRect()
          // Measured from the anchor and not from the window, so scrolling both together does not
          // count as a move.
          const below = top - (anchor as Element).getBoundingClientRect().top
          // A bubble at left 120, 96.4 below the anchor, in a row 52 high gives `120 96 52`. A
          // second bubble would add ` and ` with its own numbers, so doubling is a new look.
          return [left, below, row.getBoundingClientRect().height].map(Math.round).join(' ')
        })
        // Frames before the first appearance are skipped. Afterwards an absent bubble is noted as
        // an empty text, which is how a blink shows up.
        if (looks.size > 0 || bubbles.length > 0) looks.add(places.join(' and '))
        requestAnimationFrame(look)
      }
      look()
      Object.assign(window, { looks })
    },
    [sent, above],
  )

test('a sent message neither blinks, doubles nor moves when the computer has it', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await send(page, 'Fail first')
  await expect(page.getByTestId('queue.inline.error')).toBeVisible()
  // The queue knows of the failure a moment before the conversation does.
  await expect(shownMessages(page).getByRole('button', { name: /^Worked for/ })).toHaveCount(2)

  await watchLooks(page, 'Fail second', 'Fail first')
  await send(page, 'Fail second')
  // The pending state must have been seen and then be gone, so that the single look spans both
  // sides of the handover.
  await expect(page.getByTestId('message.pendingSend')).toBeVisible()
  await expect(page.getByTestId('message.pendingSend')).toHaveCount(0)
  await expect(page.getByTestId('queue.inline.error')).toBeVisible()
  expect(await page.evaluate(() => [...(window as unknown as { looks: Set<string> }).looks])).toHaveLength(1)
})

test('an input that is taken out of the queue does not look as if the agent had taken it up', async ({
  page,
  world,
}) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  // Held before the first message, so that its answer stays unfinished and the second message has
  // to wait in the queue.
  await world.control.holdAgents()
  await send(page, 'Explain it slowly')
  await expect(page.getByRole('button', { name: 'Stop' })).toBeVisible()
  await send(page, 'On second thought')
  await page.getByTestId(/^pendingSend\.queueMenu/).click()
  await page.getByText('Don’t send').click()
  await expect(page.getByText('On second thought')).toHaveCount(0)
})
