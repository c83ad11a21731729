/*
 * Joins the app's device link to a computer that runs in the same process, and checks what a phone
 * can do with it. The helper builds the world, starts the computer, and gives the link runtime a
 * socket and an API that both lead back into that world. Tests that invoke operations first wait
 * until the computer is present, since starting returns before the link is up. The last test needs
 * no link and asks the mock API directly.
 */
import { HOST } from 'tamber-shared/channels'
import type { SessionRecord } from 'tamber-shared/records'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ApiError } from '@/auth/api-fetch'
import { getMobileAuthOwner, setMobileAuthOwner } from '@/auth/auth-owner'
import type { DeviceLinkSocket } from '@/device-link/client/client-types'
import { RoutedDeviceLinkClient } from '@/device-link/client/routed-client'
import { DeviceLinkRuntime } from '@/device-link/provider/device-link-runtime'
import { ProviderState } from '@/device-link/provider/provider-state'
import { normalizeInputProjection } from '@/sessions/composer/queue/input-projection'
import { visualMockApiFetch } from './device-services'
import { createWorldInside, DESKTOP } from './world-inside'

/**
 * Joining and answering take real time here, so this allows more than the one second that waitFor
 * grants by default.
 */
const SOON = { timeout: 10_000 }

/** The app's own link to the computer in the same program. */
function startPhone() {
  // Must come before the runtime is built, because its owner is read at that moment. The text
  // equals the id of the account in the world.
  setMobileAuthOwner('visual-mock')
  const world = createWorldInside('phone')
  world.computer.start()
  const runtime = new DeviceLinkRuntime({
    ...{ state: new ProviderState(), owner: getMobileAuthOwner(), deviceId: 'phone', deviceName: 'Phone' },
    ...{
      appVersion: '1.0.0',
      isScopeCurrent: () => true,
      getAccessToken: async () => 'token',
      isAppActive: () => true,
    },
    apiFetch: async <Answer>(path: string, options: object) =>
      (await visualMockApiFetch(world, path, options)) as Answer,
    openRelaySocket(): DeviceLinkSocket {
      // Holds one handler for each event; registering a second one replaces the first. They are
      // looked up on delivery, so a message that comes before its handler is registered is
      // dropped.
      const handlers = new Map<string, (data?: unknown) => void>()
      const wire = world.relay.connect('phone', (envelope) => handlers.get('message')?.(JSON.stringify(envelope)))
      // Put off to a later task, because the caller can register its handlers only after it has
      // been given the socket. Opening at once would find nobody listening.
      setTimeout(() => handlers.get('open')?.())
      return {
        on: (event: string, handler: never) => void handlers.set(event, handler),
        send: (text) => wire.send(JSON.parse(text)),
        close: wire.close,
      }
    },
    createClient: (options) => new RoutedDeviceLinkClient(options),
    readNetwork: async () => ({ type: 'WIFI', isConnected: true, isInternetReachable: true }),
  })
  runtime.start()
  onTestFinished(async () => {
    // The phone stops first, so that its runtime is no longer running while the computer shuts
    // down.
    runtime.stop()
    await world.computer.stop()
  })
  return { world, runtime, operations: runtime.operations }
}

test('a phone finds the computer beside it, reads its tasks and gets an answer', async () => {
  const { operations } = startPhone()
  await vi.waitFor(() => expect(operations.getPresenceAvailability(DESKTOP)).toBe(true), SOON)
  const list = () => operations.invoke<SessionRecord[]>(DESKTOP, 'local-db:sessions:list', [200])
  expect((await list()).map(({ id }) => id)).toContain('ui-mock-bidi')
  const message = { clientId: 'hello', text: 'Please look around.' }
  await operations.invoke(DESKTOP, HOST.input.enqueue.channel, ['ui-mock-bidi', message, {}])
  const rows = () =>
    operations.invoke<{ role: string }[]>(DESKTOP, 'local-db:messages:list', ['ui-mock-bidi', { limit: 50 }])
  // The answer is written some time after the enqueue call returns, so the rows are read again
  // until the first one is from the assistant.
  await vi.waitFor(async () => expect((await rows())[0]?.role).toBe('assistant'), SOON)
})

test('what the computer itself has put on hold is an input like those of phones', async () => {
  const { operations } = startPhone()
  await vi.waitFor(() => expect(operations.getPresenceAvailability(DESKTOP)).toBe(true), SOON)
  const told = await operations.invoke(DESKTOP, 'tamber:input:get-projection', ['visual-queue'])
  // Lists inside toMatchObject must agree in length, so exactly one input may be waiting.
  expect(normalizeInputProjection(told)).toMatchObject({ queuePaused: true, pendingQueue: [{ model: 'sonnet-5' }] })
})

test('devices are renamed and removed as in the cloud', async () => {
  const world = createWorldInside('phone')
  const ask = (path: string, method?: string, body?: unknown) =>
    visualMockApiFetch(world, `/api/device-link/devices${path}`, { method, body })
  const refusal = (code: string, status: number) => expect.objectContaining({ code, status }) as ApiError
  expect(await ask(`/${DESKTOP}`, 'PATCH', { name: ' Desk ' })).toEqual({ deviceId: DESKTOP, name: 'Desk' })
  // A null name clears the one given above, and the device shows the name it has for itself again.
  expect(await ask(`/${DESKTOP}`, 'PATCH', { name: null })).toMatchObject({ name: 'Showcase' })
  // Names are trimmed first, so one space counts as empty and is refused, unlike null.
  await expect(ask(`/${DESKTOP}`, 'PATCH', { name: ' ' })).rejects.toEqual(refusal('INVALID_ARGUMENT', 400))
  // Devices begin offline in this world. Only the online mark makes the removal below a conflict.
  world.relay.change(DESKTOP, { online: true })
  await expect(ask(`/${DESKTOP}`, 'DELETE')).rejects.toEqual(refusal('ALREADY_EXISTS', 409))
  await ask('/zephyn-visual-mock-offline', 'DELETE')
  await expect(ask('/zephyn-visual-mock-offline', 'DELETE')).rejects.toEqual(refusal('NOT_FOUND', 404))
})
