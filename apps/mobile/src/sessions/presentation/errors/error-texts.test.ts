/*
 * Checks the connection notice, its retry delays and the texts for failed agent turns. Most cases
 * compare two results instead of exact wording, so translations can change without breaking them.
 */
import { expect, test } from 'vitest'
import { connectionHealthCopy, connectionRecoverySyncRetryDelayMs } from '@/device-link/notice/connection-copy'
import { describeNonRetryableAgentError, localizeAgentError, unclassifiedAgentErrorI18nKey } from './agent-errors'

test('an issue of the past says nothing once the phone is online', () => {
  const state = { network: 'ready', status: 'online', deviceDisconnected: false, deviceUnresponsive: false } as const
  expect(connectionHealthCopy({ ...state, issue: { kind: 'replaced' } })).toBeNull()
  expect(connectionHealthCopy({ ...state, issue: { kind: 'unstable' } })).not.toBeNull()
  // The figures fit 900 ms doubled per whole attempt: -3 counts as 0, 2.7 as 2 (900 × 4 = 3,600),
  // and 50 meets the ceiling of 30,000.
  expect([-3, 2.7, 50].map(connectionRecoverySyncRetryDelayMs)).toEqual([900, 3_600, 30_000])
})

test('a failed turn reads by its reason, and says whether trying again can help', () => {
  const limit = (outputLimit: object) => localizeAgentError('output-limit', null, '', outputLimit)
  // Swapping 899 for 900 evens out the figures, so what still differs is the closing sentence,
  // chosen at a share of 0.9.
  expect(limit({ outputTokens: 1_000, reasoningTokens: 900 })).not.toBe(
    limit({ outputTokens: 1_000, reasoningTokens: 899 })?.replace('899', '900'),
  )
  expect(limit({ outputTokens: 10, reasoningTokens: 11 })).toBe(limit({ outputTokens: 10 }))
  const account = '[SUBSCRIPTION_ACCOUNT_LIMITED] full\nresetAtMs=1'
  // Equal results for a known and an empty reason show that the account text wins over both.
  expect(localizeAgentError('output-limit', null, account)).toBe(localizeAgentError('', null, account))
  expect(describeNonRetryableAgentError('THREAD NOT FOUND')).not.toBeNull()
  expect(describeNonRetryableAgentError('remote compact: invalid_encrypted_content')).toBeNull()
  expect(describeNonRetryableAgentError('invalid_encrypted_content')).not.toBeNull()
  expect(unclassifiedAgentErrorI18nKey('[AUTO_REVIEW_UNAVAILABLE] x', 'wechat')).toMatch(/_WECHAT$/)
  expect(unclassifiedAgentErrorI18nKey('[REMOTE_AGENT_BUSY] [TOTAL_LIMIT]')).toMatch(/REMOTE_AGENT_TOTAL_LIMIT$/)
  expect(unclassifiedAgentErrorI18nKey('[REMOTE_CONSTRUCTOR] x')).toBe('session.tail.replyFailed')
})
