/*
 * Missing memory voids the whole report, half a disk only the disk, and 150 percent stays as it
 * came.
 */
import { expect, test } from 'vitest'
import { parseMachineStatus } from './machine-status.ts'

test('a computer that cannot say how much memory it has says nothing', () => {
  const status = { capturedAt: 'now', cpu: { logicalCores: 8, busyPercent: 150 }, memory: { totalBytes: 1 } }
  expect(parseMachineStatus({ ...status, disk: { freeBytes: 1 } })).toMatchObject({
    cpu: { busyPercent: 150 },
    disk: null,
  })
  expect(parseMachineStatus({ ...status, memory: {} })).toBeNull()
})
