/*
 * Checks that joined links send an answer by the link on which the phone last spoke. Two fake
 * links record the kinds of envelope sent on them and let the test play incoming ones.
 */
import { systemClock } from 'tamber-shared/clock'
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { expect, test, vi } from 'vitest'
import type { HostConnection } from '../types.ts'
import { joinLinks } from './several-links.ts'

function createWay() {
  const sent: unknown[] = []
  const listeners: ((envelope: DeviceLinkEnvelope) => void)[] = []
  const connection = {
    send: ({ kind }: DeviceLinkEnvelope) => sent.push(kind),
    onEnvelope: (listener: (envelope: DeviceLinkEnvelope) => void) => listeners.push(listener),
    onClose() {},
    close() {},
  } as unknown as HostConnection
  const connect = vi.fn(() => connection)
  const hear = (envelope: Partial<DeviceLinkEnvelope>) =>
    listeners[0]?.({ v: 1, kind: 'invoke', src: 'phone', ...envelope })
  return { sent, connect, hear }
}

test('answers go where the phone spoke last, whatever a relay says in its name', async () => {
  const [plain, encrypted] = [createWay(), createWay()]
  const computer = joinLinks('desk', [plain, encrypted], systemClock).connect()
  // The links are opened by a timer, not within connect(); an envelope heard earlier would find no
  // listener and be lost.
  await vi.waitFor(() => expect(encrypted.connect).toHaveBeenCalled())
  encrypted.hear({})
  // Presence names the phone only in its payload, so the next answer must still leave by the
  // encrypted link.
  plain.hear({ kind: 'presence-changed', payload: { deviceId: 'phone', online: true } })
  computer.send({ v: 1, kind: 'invoke-result', dst: 'phone' })
  plain.hear({})
  computer.send({ v: 1, kind: 'push', dst: 'phone' })
  expect([plain.sent, encrypted.sent]).toEqual([['push'], ['invoke-result']])
})
