/*
 * Runs a test computer with a phone and checks the usage channels from the phone's side. One test
 * repeats a reset of the rate limits; the other follows a single task from its first message to
 * its move to another account. Each starts its own computer and ends it when done.
 */
import { HOST } from 'tamber-shared/channels'
import { expect, test } from 'vitest'
import { startComputer } from '../testing/test-phone.ts'

test('a reset whose answer was lost is not redeemed twice', async () => {
  const { phone, end } = startComputer()
  await phone.open()
  const { resetOffer } = await phone.invoke<{ resetOffer: { idempotencyKey: string } }>(HOST.getCodexRateLimits.channel)
  // Both calls send the same key, as a phone does that never got the first answer.
  const reset = () => phone.invoke(HOST.resetCodexRateLimits.channel, resetOffer.idempotencyKey)
  expect(await reset()).toMatchObject({ outcome: 'reset', rateLimits: { resetOffer: null } })
  // The repeat is recognised by its key and reported as such, and a credit is still there.
  expect(await reset()).toMatchObject({
    ...{ outcome: 'alreadyRedeemed', rateLimits: { rateLimitResetCredits: { availableCount: 1 } } },
  })
  await end()
})

interface Pool {
  boundAccountId: string
  accounts: { usage: { claude: { sevenDay: { utilization: number } } } }[]
}

test('a turn takes something off the week, shows in the breakdown, and a used-up account gives way to another', async () => {
  const { phone, host, end } = startComputer()
  await phone.open()
  const group = (request: object) => phone.invoke<Record<string, unknown> | null>('provider-group:remote', request)
  const { sessionId } = await phone.invoke<{ sessionId: string }>(HOST.createSession.channel, {
    id: 'a0000000-0000-4000-8000-000000000001',
    ...{ agentKind: 'claude-code', workspaceKind: 'dialogue', model: 'sonnet-5', providerId: 'anthropic' },
    ...{ effort: 'medium', permissionMode: 'default', fastMode: false },
  })
  const pool = () =>
    phone.invoke<Pool>('tamber:subscription-accounts', { action: 'read', providerId: 'anthropic', taskId: sessionId })
  // A pool without accounts reads as 0, so the comparison below still has a number.
  const weekOf = ({ accounts }: Pool) => accounts[0]?.usage.claude.sevenDay.utilization ?? 0
  const before = weekOf(await pool())
  await phone.invoke('tamber:send', sessionId, 'paint the garden')
  // Polled because the use may be booked only after the send has been answered.
  await expect.poll(async () => weekOf(await pool())).toBeGreaterThan(before)
  const { costBreakdown } = await phone.invoke<{ costBreakdown: { category: string; money: { currency: string } }[] }>(
    HOST.getSessionEstimatedValue.channel,
    sessionId,
    { includeBreakdown: true },
  )
  // Sorted, so the test depends on the pairs of category and currency but not on the order of the
  // rows.
  expect(costBreakdown.map(({ category, money }) => `${category} ${money.currency}`).sort()).toEqual([
    'additional CNY',
    'conversation USD',
  ])

  expect(await group({ action: 'rebalance-suggestion', sessionId })).toBeNull()
  // The same question got null just before; only the raised quota lies between the two answers.
  host.setQuota?.('anthropic', 96)
  const suggestion = await group({ action: 'rebalance-suggestion', sessionId })
  expect(suggestion).toMatchObject({ kind: 'ask', memberKey: 'account:studio' })
  // The suggested member is sent back as it came, with its prefix, while the pool below names the
  // account without it.
  const decision = { action: 'rebalance-decision', sessionId, clientId: 'next', memberKey: suggestion?.memberKey }
  await group({ ...decision, remember: false })
  expect(await pool()).toMatchObject({ boundAccountId: 'studio' })
  await end()
})
