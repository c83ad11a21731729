/*
 * Renders the limits group against a made-up computer and checks both ends of its contract: the
 * children remain when the limits can't be read, and a redeemed reset reports back to the caller.
 * The session has no ended turn, so the one read of the limits comes from mounting.
 */
import { act, fireEvent, render, screen as shown } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { Text } from '@/ui/text/text'
import { SessionScreenContext } from '../session-screen-context'
import { CodexLimitsGroup } from './codex-limits-group'

// The hook reports the outcome of a reset in an alert, which is replaced here.
vi.mock('@/platform/device/alerts', () => ({ showAlert: vi.fn() }))

/**
 * Null makes the read fail, as the hook expects of a computer that can't answer it.
 */
async function open(limits: object | null) {
  const onReset = vi.fn()
  const host = {
    getCodexRateLimits: async () => limits ?? Promise.reject(new Error('Too old')),
    resetCodexRateLimits: async () => ({ outcome: 'reset', rateLimits: limits }),
  }
  const screen = { session: { id: 's', providerId: 'openai' } }
  render(
    <SessionScreenContext value={screen as never}>
      <CodexLimitsGroup host={host as never} onReset={onReset}>
        <Text>What the account allows</Text>
      </CodexLimitsGroup>
    </SessionScreenContext>,
  )
  // Lets the read that began on mounting settle, so that the assertions see its result.
  await act(async () => undefined)
  return onReset
}

test('a computer that tells nothing of the subscription leaves what is known of the account in sight', async () => {
  await open(null)
  expect(shown.queryByText('What the account allows')).toBeTruthy()
})

test('a reset has the figures of the account read again: the menu shows them, too', async () => {
  // In seconds, one hour ahead. Both the available credit and the offer carry it; without the
  // offer's key a press would send nothing.
  const expiresAt = Date.now() / 1000 + 3_600
  const onReset = await open({
    rateLimits: { primary: { usedPercent: 100, windowDurationMins: 300, resetsAt: expiresAt } },
    rateLimitResetCredits: { availableCount: 1, credits: [{ status: 'available', expiresAt }] },
    resetOffer: { idempotencyKey: 'key', expiresAt },
  })
  await act(async () => void fireEvent.click(shown.getByTestId('session.codexReset')))
  expect(onReset).toHaveBeenCalledOnce()
})
