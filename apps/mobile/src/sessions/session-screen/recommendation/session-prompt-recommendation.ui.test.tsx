/*
 * Renders the recommendation with stubbed contexts, waits for its prompt to appear and then turns
 * dictation on, which has to hide it although the draft is still empty.
 */
import { act, render, screen as shown } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { DeviceLinkContext } from '@/device-link/provider/device-link-context'
import { createStore } from '@/lib/store'
import { createSessionDraft } from '../../composer/drafts/session-draft'
import { SessionScreenContext } from '../session-screen-context'
import { SessionPromptRecommendation } from './session-prompt-recommendation'

/**
 * `vi.mock` is lifted above the imports, so what its factory fills must be hoisted too. The store
 * itself is made in the factory, after its import.
 */
const isDictating = vi.hoisted(() => ({ store: null as unknown as ReturnType<typeof createStore<boolean>> }))
vi.mock('@/voice/dictation', async () => {
  const { createStore: create } = await import('@/lib/store')
  isDictating.store = create(false)
  return { isDictating: isDictating.store }
})

test('no next message is offered to somebody who has begun to speak one', async () => {
  const connection = { status: 'online', connectionEpoch: 1 }
  const operations = { getConnectionState: () => connection, getPresenceAvailability: () => true }
  // An end time of 5 gives a revision above 0, without which no prediction is asked for.
  const screen = {
    place: { sessionId: 's', deviceId: 'desk', deviceName: '' },
    session: { id: 's', lastTurnEndedAt: 5 },
    transport: { predictNextPrompt: async () => ({ prompt: 'Go on' }) },
  }
  const composer = { draft: createSessionDraft('s'), attachments: { count: 0 }, isSending: false, isEditing: false }
  render(
    <DeviceLinkContext value={{ state: createStore(connection), operations } as never}>
      <SessionScreenContext value={screen as never}>
        <SessionPromptRecommendation composer={composer as never} />
      </SessionScreenContext>
    </DeviceLinkContext>,
  )
  // The real clock runs here, with half a second before the first question, so the wait is
  // generous.
  expect(await shown.findByText('Go on', undefined, { timeout: 5_000 })).toBeTruthy()
  act(() => isDictating.store.set(true))
  expect(shown.queryByText('Go on')).toBeNull()
})
