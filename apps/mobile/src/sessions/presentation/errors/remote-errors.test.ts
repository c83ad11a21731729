/*
 * Checks how errors from the computer become text: secrets are blanked, codes are matched as a
 * whole, and unknown input still yields a readable line. Many cases use the text for an
 * unrecognised error, `text('anything')`, as their yardstick, so a code that is wrongly recognised
 * shows up as a difference. The later tests cover connection notices and failed agent turns.
 */
import { expect, test } from 'vitest'
import { CodedError } from '@/lib/coded-error'
import { describeNonRetryableAgentError, localizeAgentError, unclassifiedAgentErrorI18nKey } from './agent-errors'
import { connectionHealthCopy, connectionRecoverySyncRetryDelayMs } from './connection-copy'
import { formatRemoteError } from './remote-error'
import {
  describeAgentAuthError,
  describeRemoteComposerBlockingError,
  describeRemoteError,
  humanizeRemoteError,
} from './remote-error-copy'

const CODEX_KEY = '[AGENT_AUTH] codex not authenticated: no_key'

test('a failure reads as a line with its code, never with its secrets', () => {
  expect(formatRemoteError(new CodedError('INVOKE_TIMEOUT', 'no answer'))).toBe('[INVOKE_TIMEOUT] no answer')
  // A code that the message already starts with is not put in front a second time, and the value
  // after `token=` is replaced.
  expect(formatRemoteError(new CodedError('X', '[X] token=abc'))).toBe('[X] token=[REDACTED]')
  expect(humanizeRemoteError(new Error('BAD_REQUEST token=abc'))).toMatch(/BAD_REQUEST token=\[REDACTED\]/)
  expect(humanizeRemoteError('BAD_REQUEST token=abc')).not.toContain('abc')
  expect(describeAgentAuthError('pi not authenticated: password=abc')).not.toContain('abc')
  // `constructor` is a name that plain objects inherit, so a bare lookup in a table of codes would
  // find a function instead of no entry.
  for (const odd of [null, undefined, {}, 7, { code: 'constructor' }]) expect(humanizeRemoteError(odd)).not.toBe('')
})

test('the computer’s answer decides what the user is told', () => {
  const text = (error: string) => humanizeRemoteError(error)
  expect(text('[PRECONDITION_FAILED] ACCOUNT_CHANGED')).not.toBe(text('[PRECONDITION_FAILED]'))
  expect(text('[NOT_FOUND] x')).not.toBe(text('[FILE_NOT_FOUND_HERE] x'))
  // `NOT_FOUND` inside a longer code does not count as that code; the text is the same as for any
  // unknown error.
  expect(text('[FILE_NOT_FOUND_HERE] x')).toBe(text('anything'))
  expect(describeRemoteError(` ${CODEX_KEY} `)).toContain('Codex')
  // The same key error is named in full by `describeRemoteError` but gets only the general text
  // here.
  expect(humanizeRemoteError(CODEX_KEY)).toBe(text('anything'))
  // The sign-in text covers a message that is nothing but the error; a further line makes it null.
  expect(describeAgentAuthError(`${CODEX_KEY}\nmore`)).toBeNull()
  expect(describeRemoteComposerBlockingError('[INVOKE_TIMEOUT]')).toBeNull()
  // Lost access blocks the composer with the usual text, while the timeout above does not block
  // it.
  expect(describeRemoteComposerBlockingError('[ACCESS_REVOKED]')).toBe(text('[ACCESS_REVOKED]'))
})

test('an issue of the past says nothing once the phone is online', () => {
  const state = { network: 'ready', status: 'online', deviceDisconnected: false, deviceUnresponsive: false } as const
  expect(connectionHealthCopy({ ...state, issue: { kind: 'replaced' } })).toBeNull()
  expect(connectionHealthCopy({ ...state, issue: { kind: 'unstable' } })).not.toBeNull()
  expect([-3, 2.7, 50].map(connectionRecoverySyncRetryDelayMs)).toEqual([900, 3_600, 30_000])
})

test('a failed turn reads by its reason, and says whether trying again can help', () => {
  const limit = (outputLimit: object) => localizeAgentError('output-limit', null, '', outputLimit)
  expect(limit({ outputTokens: 1_000, reasoningTokens: 900 })).not.toBe(
    limit({ outputTokens: 1_000, reasoningTokens: 899 })?.replace('899', '900'),
  )
  // Reasoning tokens are part of the output, so 11 of 10 cannot be right; that figure is dropped
  // and the text reads as if none had been sent.
  expect(limit({ outputTokens: 10, reasoningTokens: 11 })).toBe(limit({ outputTokens: 10 }))
  const account = '[SUBSCRIPTION_ACCOUNT_LIMITED] full\nresetAtMs=1'
  expect(localizeAgentError('output-limit', null, account)).toBe(localizeAgentError('', null, account))
  expect(describeNonRetryableAgentError('THREAD NOT FOUND')).not.toBeNull()
  expect(describeNonRetryableAgentError('remote compact: invalid_encrypted_content')).toBeNull()
  expect(describeNonRetryableAgentError('invalid_encrypted_content')).not.toBeNull()
  expect(unclassifiedAgentErrorI18nKey('[AUTO_REVIEW_UNAVAILABLE] x', 'wechat')).toMatch(/_WECHAT$/)
  expect(unclassifiedAgentErrorI18nKey('[REMOTE_AGENT_BUSY] [TOTAL_LIMIT]')).toMatch(/REMOTE_AGENT_TOTAL_LIMIT$/)
  // A code without a text of its own falls back to the general line instead of showing its key.
  expect(unclassifiedAgentErrorI18nKey('[REMOTE_CONSTRUCTOR] x')).toBe('session.tail.replyFailed')
})
