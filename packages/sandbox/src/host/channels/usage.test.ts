/*
 * Plays a phone that sends the same reset twice against a started computer, and checks that the
 * second attempt is recognised by its key.
 */
import { HOST } from 'tamber-shared/channels'
import { expect, test } from 'vitest'
import { startComputer } from '../testing/test-phone.ts'

test('a reset whose answer was lost is not redeemed twice', async () => {
  const { phone, end } = startComputer()
  await phone.open()
  const { resetOffer } = await phone.invoke<{ resetOffer: { idempotencyKey: string } }>(HOST.getCodexRateLimits.channel)
  // Both calls send the one key taken from the first offer, as a phone would that never saw the
  // answer.
  const reset = () => phone.invoke(HOST.resetCodexRateLimits.channel, resetOffer.idempotencyKey)
  expect(await reset()).toMatchObject({ outcome: 'reset', rateLimits: { resetOffer: null } })
  // The repeat is an ordinary answer, not an error, and one credit is still available after it.
  expect(await reset()).toMatchObject({
    ...{ outcome: 'alreadyRedeemed', rateLimits: { rateLimitResetCredits: { availableCount: 1 } } },
  })
  await end()
})
