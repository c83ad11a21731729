/*
 * Checks the way from a failure to the sentence the user reads: which codes choose which text, and
 * that secrets, keys and raw messages stay out of it. Sentences are mostly compared with each
 * other, so rewording a translation seldom breaks a test.
 */
import { expect, test } from 'vitest'
import { CodedError, WordedError } from '@/lib/coded-error'
import { formatRemoteError } from '@/lib/remote-error'
import {
  describeAgentAuthError,
  describeRemoteComposerBlockingError,
  describeRemoteError,
  humanizeRemoteError,
} from './remote-error-copy'

const CODEX_KEY = '[AGENT_AUTH] codex not authenticated: no_key'

test('a failure reads as a line with its code for the app, as a sentence without it for the user', () => {
  expect(formatRemoteError(new CodedError('INVOKE_TIMEOUT', 'no answer'))).toBe('[INVOKE_TIMEOUT] no answer')
  expect(formatRemoteError(new CodedError('X', '[X] token=abc'))).toBe('[X] token=[REDACTED]')
  const foreign = [
    new CodedError('remoteError.fluxDrained', 'session.remoteError.fluxDrained'),
    new CodedError('IPC_ERROR', 'broken pipe'),
    new CodedError('PRECONDITION_FAILED', 'not now'),
    new Error('BAD_REQUEST token=abc'),
    ...[null, undefined, {}, 7, { code: 'constructor' }],
  ]
  // Each must become one line ending in a full stop, without underscores, brackets or pieces of
  // the original message.
  for (const error of foreign)
    expect(humanizeRemoteError(error)).toMatch(/^(?!.*(fluxDrained|pipe|not now|abc|_|\[)).+\.$/)
  expect(humanizeRemoteError(new WordedError('Das ging schief.'))).toBe('Das ging schief.')
  expect(describeAgentAuthError('pi not authenticated: password=abc')).not.toContain('abc')
})

test('the computer’s answer decides what the user is told', () => {
  const text = (error: string) => humanizeRemoteError(error)
  expect(text('[PRECONDITION_FAILED] ACCOUNT_CHANGED')).not.toBe(text('[PRECONDITION_FAILED]'))
  // NOT_FOUND counts only as a whole word; inside a longer code it leads to the general sentence.
  expect(text('[NOT_FOUND] x')).not.toBe(text('[FILE_NOT_FOUND_HERE] x'))
  expect(text('[FILE_NOT_FOUND_HERE] x')).toBe(text('anything'))
  expect(describeRemoteError(` ${CODEX_KEY} `)).toContain('Codex')
  // Only describeRemoteError looks for sign-in failures, so the same text gets the general
  // sentence here.
  expect(humanizeRemoteError(CODEX_KEY)).toBe(text('anything'))
  // The sign-in pattern has to match the whole trimmed text, and its reason cannot cross a line
  // break.
  expect(describeAgentAuthError(`${CODEX_KEY}\nmore`)).toBeNull()
  expect(describeRemoteComposerBlockingError('[INVOKE_TIMEOUT]')).toBeNull()
  expect(describeRemoteComposerBlockingError('[ACCESS_REVOKED]')).toBe(text('[ACCESS_REVOKED]'))
})
