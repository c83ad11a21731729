/*
 * Follows one account on two devices that share a relay: `page` is the phone on the train,
 * `tablet` stays at home. The phone is cut off twice while work goes on at the tablet, then the
 * relay fails for both. In the end the two must show the same conversation, with nothing pending.
 */
import type { Page } from '@playwright/test'
import { send, shownMessages } from './conversation'
import { askToJoin, letIn, test } from './joined-relay'
import { signInByEmail } from './sign-in'
import { expect, type World } from './world'

const said = (page: Page) => shownMessages(page).getByTestId('message.userBubble')
const onTheirWay = (page: Page) => page.getByTestId('message.pendingSend').filter({ visible: true })

/** In a tunnel nothing gets through, and the phone's connection looks open until something notices. */
async function enterTunnel(phone: Page, relay: World, deviceId: string): Promise<() => Promise<void>> {
  // Ten minutes stand for "until further notice": the returned function ends the silence by
  // setting it to 0. It does so before the phone is online again, so that its first attempt can be
  // heard.
  await relay.control.silenceRelay(600_000, deviceId)
  await phone.context().setOffline(true)
  return async () => {
    await relay.control.silenceRelay(0, deviceId)
    await phone.context().setOffline(false)
  }
}

test('on a train, with the tablet at home: what was written in tunnels and what was decided at home come together', async ({
  page,
  browser,
  world,
  relay,
}) => {
  // A context of its own has its own storage, so the tablet signs in and joins as a separate
  // device.
  const tablet = await (await browser.newContext({ baseURL: world.origin })).newPage()
  const ids: string[] = []
  for (const device of [page, tablet]) {
    // Past the relay the phone would still be heard.
    await device.addInitScript(() => Reflect.deleteProperty(window, 'RTCPeerConnection'))
    await signInByEmail(device, world)
    await askToJoin(device, relay)
    ids.push(await letIn(device, relay))
    await device.getByRole('button', { name: /^Explain the watering rules/ }).click()
    await expect(said(device)).toHaveCount(1)
  }
  // The loop handles the phone first, so its id comes first; the default merely satisfies the
  // type.
  const [phoneId = ''] = ids

  await send(page, 'A slow answer, please')
  await expect(shownMessages(page).getByText(/^1 of/)).toBeVisible()
  const leaveFirst = await enterTunnel(page, relay, phoneId)
  await send(page, 'Say one')
  await send(page, 'Say two')
  await expect(onTheirWay(page)).toHaveCount(2)
  // The silence concerns the phone alone, so the answer runs to its end on the tablet meanwhile.
  await expect(shownMessages(tablet).getByText(/^6 of/)).toBeVisible()
  await send(tablet, 'Please run the tests')
  await expect(tablet.getByRole('button', { name: 'Allow once' })).toBeVisible()
  await leaveFirst()
  await expect(shownMessages(page).getByText(/^6 of/)).toBeAttached()
  await expect(page.getByRole('button', { name: 'Allow once' })).toBeVisible()

  const leaveSecond = await enterTunnel(page, relay, phoneId)
  // The phone still shows the question when it loses contact, and must withdraw it once it learns
  // of the tablet's decision.
  await tablet.getByRole('button', { name: 'Allow once' }).click()
  await expect(shownMessages(tablet).getByText('All tests pass.')).toBeVisible()
  await leaveSecond()
  await expect(shownMessages(page).getByText('All tests pass.')).toBeVisible()
  await expect(page.getByRole('button', { name: 'Allow once' })).toBeHidden()

  // At home the power fails for a moment.
  await relay.control.takeRelayAway(3_000)
  await send(page, 'Say three')
  // `Say one` and `Say two` were written before the tablet's message but reached the computer
  // after it, so they stand behind it.
  const all = [/^How does/, 'A slow answer, please', 'Please run the tests', 'Say one', 'Say two', 'Say three']
  for (const device of [page, tablet]) {
    await expect(onTheirWay(device)).toHaveCount(0)
    await expect(said(device)).toHaveText(all)
    await expect(device.getByTestId('connection.banner').filter({ visible: true })).toHaveCount(0)
  }
})
