/*
 * Checks that a diagnostic report keeps only known words and bounded numbers.
 */
import { expect, test } from 'vitest'
import { rtcDiagnosticSummary } from './rtc-diagnostics'

test('no address of a network gets into the log', () => {
  // The negative time is dropped, the attempt is cut to eight characters, and the unknown reason
  // becomes other.
  const raw = { stage: 'exchange-sent', attemptId: 'abcdef123456', exchangeId: 3, elapsedMs: -1, reason: '10.0.0.7' }
  expect(rtcDiagnosticSummary({ ...raw, candidate: '10.0.0.7', localKind: '10.0.0.7' })).toEqual({
    revision: 'ice-diag-20260919-2',
    ...{ stage: 'exchange-sent', attempt: 'abcdef12', exchangeId: 3, reason: 'other' },
  })
  expect(rtcDiagnosticSummary({ stage: 'whatever' })).toBeNull()
})
