/*
 * Checks that a row marked `botPrivateReply` leaves no trace in the render items, the growing last
 * answer, the session preview or the display text. A row that also bears `botGroupLane` is the
 * exception and keeps its text.
 */
import type { MessageRow } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { latestSearchableMessagePreview } from '@/labels/tasks/session-previews'
import { growLastAnswer } from '../items/growing-answer'
import { buildMobileMessageRenderItems } from '../items/mobile-render-items'
import { mobileSessionMessageDisplayText } from './message-display-text'

const row = (id: string, content: string, agentMeta: object = {}, role = 'assistant') =>
  ({ id, clientId: id, sessionId: 's', role, content, agentMeta, createdAt: '2026-01-05T09:00:00Z' }) as MessageRow

test('what a companion says to itself is no message, no preview and no quote, also while it comes in', () => {
  const said = row('a', 'The fern.')
  const secret = (text: string) => row('b', text, { botPrivateReply: true, isStreaming: true })
  const items = buildMobileMessageRenderItems([said, secret('I am')], { isSessionStreaming: true })
  expect(items.map(({ key }) => key)).toEqual(['message-a'])
  // `toBe` asks for the very same array: when the hidden row grows from 'I am' to 'I am vain', the
  // items must come back untouched, not as an equal copy.
  expect(growLastAnswer(items, [said, secret('I am')], [said, secret('I am vain')])).toBe(items)
  expect(latestSearchableMessagePreview([said, secret('I am vain')])).toBe('The fern.')
  expect(mobileSessionMessageDisplayText(secret('I am vain'))).toBeNull()
  // Words for a group are meant to be read.
  expect(mobileSessionMessageDisplayText(row('c', 'Hi all', { botPrivateReply: true, botGroupLane: true }))).toBe(
    'Hi all',
  )
})
