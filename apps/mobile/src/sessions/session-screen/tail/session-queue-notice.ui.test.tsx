/*
 * Renders the notice over the real store with a minimal screen, and follows the retry button as
 * the session starts to run.
 */
import { act, render, screen as shown } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { SessionScreenContext } from '../session-screen-context'
import { SessionQueueNotice } from './session-queue-notice'

// With both hooks giving undefined, the section gets no diagnosis or recovery action, and the
// screen can stay this small.
vi.mock('./use-error-diagnosis', () => ({ useErrorDiagnosis: () => undefined }))
vi.mock('./use-history-recovery', () => ({ useHistoryRecovery: () => undefined }))

test('a failed turn is not taken up again while the agent is at work on something else', () => {
  store.setInputProjection('s', { sessionId: 's', error: 'It broke', errorCanContinue: true })
  const screen = { place: { sessionId: 's', deviceId: 'desk', deviceName: '' }, session: { id: 's' }, sync: {} }
  render(
    <SessionScreenContext value={screen as never}>
      <SessionQueueNotice queue={{} as never} busy={false} />
    </SessionScreenContext>,
  )
  // getByTestId throws if the button is gone, so it has to remain on screen and be marked as
  // disabled.
  const isOffered = () => shown.getByTestId('queue.inline.retryButton').getAttribute('aria-disabled') !== 'true'
  expect(isOffered()).toBe(true)
  act(() => store.setSessionRunning('s', true))
  expect(isOffered()).toBe(false)
})
