/*
 * Takes the panel through paging, folding and unfolding against the real session store, with the
 * card reduced to its request id.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { remoteSessionStore as store } from '../store/remote-session-store'
import { PendingRequests } from './pending-requests'

vi.mock('./request-files', () => ({ RequestFiles: ({ children }: { children: React.ReactNode }) => children }))
vi.mock('./interaction-item', () => ({
  InteractionItem: ({ item }: { item: { request: { requestId: string } } }) => <p>{item.request.requestId}</p>,
}))

test('the second of two requests can be folded away, and comes back where it was', () => {
  const ask = (requestId: string) => ({ request: { kind: 'permission', requestId, title: requestId } })
  store.setPendingInteractions('task', [ask('first'), ask('second')] as never)
  render(<PendingRequests deviceId="desk" sessionId="task" />)
  expect(screen.getByText('first')).toBeTruthy()
  fireEvent.click(screen.getByTestId('interaction.queuePreview.next'))
  fireEvent.click(screen.getByTestId('interaction.panel.collapseButton'))
  fireEvent.click(screen.getByTestId('interaction.panel.expandButton'))
  // The expand button exists only while the active request is folded, so reaching this line shows
  // that 'second' was the one folded; a lost choice would bring up 'first'.
  expect(screen.getByText('second')).toBeTruthy()
})
