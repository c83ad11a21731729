/*
 * Checks that a report ranks, rounds and empties the shared counters, and that labels show unknown
 * words as "?".
 */
import { expect, test } from 'vitest'
import {
  invokeMetricLabel,
  recordInvokeTransfer,
  recordPushHandled,
  setJankMetricsEnabled,
  takeJankMetrics,
} from './jank-metrics'

test('reports the costliest six since the last report, and nothing while switched off', () => {
  recordPushHandled('off', 100)
  setJankMetricsEnabled(true)
  // Seven channels for six places: c1 moved the least, so it is the one omitted.
  for (let at = 1; at <= 7; at++) recordInvokeTransfer({ channel: `c${at}`, phase: 'result', payloadBytes: at })
  recordPushHandled('a', 1.4)
  recordPushHandled('a', 2.4)
  const report = takeJankMetrics()
  expect(report.relayTransfers.map(({ channel }) => channel)).toEqual(['c7', 'c6', 'c5', 'c4', 'c3', 'c2'])
  // Rounding follows the sum: 1.4 + 2.4 = 3.8 gives 4, where rounding each push first would give
  // 3.
  expect(report).toMatchObject({ relayTransfersOmitted: 1, pushes: [{ channel: 'a', count: 2, totalMs: 4, maxMs: 2 }] })
  expect(takeJankMetrics().pushCount).toBe(0)
  // The counters belong to the module, so the switch must not stay on for other tests.
  setJankMetricsEnabled(false)
})

test('a label never repeats what a plugin or person put into a request', () => {
  const label = (request: object) => invokeMetricLabel('tamber:remote-resources:invoke', [request])
  expect(label({ collectionId: 'plugins', actionId: 'enable', input: {} })).toMatch(/#plugins\/enable$/)
  expect(label({ collectionId: 'my diary', actionId: 'create', input: { op: 'secret' } })).toMatch(/#\?\/create\/\?$/)
})
