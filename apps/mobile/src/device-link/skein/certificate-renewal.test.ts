/*
 * Steps a manual clock through the renewal schedule and notes after each step how many renewals
 * were tried.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { keepCertificateFresh } from './certificate-renewal'

const HOUR = 3_600_000

test('a certificate is renewed in time, soon again when that fails, and never once the socket is gone', async () => {
  const clock = new ManualClock()
  let expiresAt = clock.now() + 27 * HOUR
  let tries = 0
  const certificate = keepCertificateFresh({
    ...{ clock, expiresAt: () => expiresAt, isNeeded: () => true },
    async renew() {
      if (++tries === 1) throw new Error('The service is away')
      expiresAt = clock.now() + 960 * HOUR
    },
  })
  const steps: number[] = []
  // With 27 h left and the default margin of 24 h, the first try comes at 3 h. It fails, so the
  // next follows 60 s later; the 960 h gained there are cut to the longest wait, 6 h.
  for (const pause of [3 * HOUR - 1, 1, 59_999, 1, 6 * HOUR - 1, 1]) {
    await clock.advance(pause)
    steps.push(tries)
  }
  expect(steps).toEqual([0, 1, 1, 2, 2, 3])
  certificate.end()
  expect(clock.pending).toBe(0)
})
