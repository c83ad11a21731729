/*
 * Feeds error texts to the classifiers and checks both what they must recognise and what they must
 * leave alone.
 */
import { expect, test } from 'vitest'
import {
  extractNonSecretErrorSignals,
  isZephynGatewayProxyTokenInvalidError,
  matchesDeterministicUsageExhaustionText,
} from './agent-error-classes'

// The last text looks close but has no signal: 4290 does not end after 429, a bracket may not
// stand before "rate limit", and "limiter" runs on past the word.
test.each([
  ['{"status": 429, "error": "rate_limit_exceeded"}', { errorStatus: 429, usageLimit: true }],
  ['request rejected ( 529 )', { errorStatus: 529, usageLimit: false }],
  ['http_status=401; Too many requests', { errorStatus: 401, usageLimit: true }],
  ['(rate limit) by the rate limiter, status 4290', { usageLimit: false }],
])('%s', (text, expected) => {
  expect(extractNonSecretErrorSignals(text)).toEqual(expected)
})

test('tells what no further attempt can mend', () => {
  const spent = ['Insufficient account balance', 'quota has been exceeded', 'monthly spending-cap', '余额不足']
  expect([...spent, 'quota unknown', 'overloaded'].filter(matchesDeterministicUsageExhaustionText)).toEqual(spent)
  const message = 'Invalid proxy_server-token passed'
  // A missing provider counts as the gateway too.
  expect(
    [null, 'zq', 'other'].map((providerId) => isZephynGatewayProxyTokenInvalidError({ providerId, message })),
  ).toEqual([true, true, false])
})
