/*
 * Runs a phone and a computer against a sandbox server to check that calls move from the relay to
 * a direct path and back without being carried out twice. First the relay drops its frames, so an
 * answer proves that the direct path carried it. Then the direct path fails under a call, and the
 * stored messages are counted.
 */
import { createHost } from 'computer/create-host'
import { createRtcPeer } from 'computer/node/rtc-peer'
import { createDirectRtcRuntime } from 'tamber-shared/direct-link/rtc-runtime'
import type { SessionRecord } from 'tamber-shared/records'
import { expect, onTestFinished, test, vi } from 'vitest'
import { EDITION_MANIFEST } from '@/auth/endpoints/builtin-manifests'
import { applyResolvedClientEndpoints } from '@/auth/session-realm'
import { createSandboxControl } from '../../../../../packages/sandbox/src/control-client.ts'
import { startSandbox } from '../../../../../packages/sandbox/src/sandbox.ts'
import type { RoutedDeviceLinkClient } from '../client/routed-client'
import { startNewPhone } from './testing/start-phone'

test('calls leave the relay for a direct path, and return to it with the one that was under way, once', async () => {
  const sandbox = await startSandbox({ port: 0, password: 'test', createHost })
  onTestFinished(() => sandbox.close())
  const control = createSandboxControl(sandbox.origin)
  applyResolvedClientEndpoints({ ...EDITION_MANIFEST, deviceLinkApiBaseUrl: sandbox.origin, region: null })
  const { runtime, computer } = await startNewPhone(sandbox.origin, control, createDirectRtcRuntime(createRtcPeer))
  onTestFinished(() => runtime.stop())
  const { invoke, openLink } = runtime.operations
  const client = runtime.state.client as RoutedDeviceLinkClient
  const path = () => client.getPeerLinkSnapshots().find(({ deviceId }) => deviceId === computer)?.path
  await openLink(computer)
  // The direct path may come up only after openLink has returned, so the test polls for it before
  // it cuts the relay.
  await vi.waitFor(() => expect(path()).toBe('direct'), { timeout: 10_000 })

  // The relay carries nothing any more between the two.
  await control.faultFrames({ do: 'drop' })
  const sessions = await invoke<SessionRecord[]>(computer, 'local-db:sessions:list', [50, 'all'])
  const sessionId = sessions.find(({ title }) => title === 'Explain the watering rules')?.id as string
  expect(sessionId).toBeTruthy()
  // The relay has to work again before the direct path fails, or the next call would have no way
  // left.
  await control.clearFaults()

  // The computer does what it is told, but its answer is lost with the path.
  await control.failDirectPaths(computer)
  await invoke(computer, 'tamber:input:enqueue', [sessionId, { clientId: 'c1', text: 'Water the basil' }, {}])
  expect(path()).toBe('relay')
  const rows = await invoke<{ content: unknown }[]>(computer, 'local-db:messages:list', [sessionId, { limit: 50 }])
  // Exactly one row: none would mean that the message was lost, two that the repeated call was
  // carried out again.
  expect(rows.filter((row) => JSON.stringify(row).includes('Water the basil'))).toHaveLength(1)
})
