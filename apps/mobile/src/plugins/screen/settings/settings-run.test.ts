/*
 * Plays a page that saves something while the connection is down, with a hand-driven clock in
 * place of real waiting. The fake session notes its own number for each fetch, which shows over
 * which session the change left.
 */
import { expect, test } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import { PluginSettingsRun } from './settings-run'

const PAGE = 'p'.repeat(20)
const DOCUMENT = {
  ...{ pageId: PAGE, pluginId: 'mail', manifestId: 'mail', name: 'Mail', entry: 'index.html' },
  files: [{ path: 'index.html', mime: 'text/html', size: 1 }],
}
/**
 * Serves as the answer to each command, so it has the three lists that a poll must bring.
 */
const NEWS = { events: [], confirms: [], notifications: [] }

test('what is saved while the connection is away leaves with the next one, sealed anew', async () => {
  const world = { connection: 1 as number | null, sessions: 0 }
  const saved: number[] = []
  const posted: unknown[] = []
  const clock = new ManualClock()
  const ignored = () => undefined
  const run = new PluginSettingsRun({
    identity: { deviceId: 'studio', instanceId: 'mail', expectedInstalledApproval: 'a1' },
    ...{ assertCurrent: ignored, onNotice: ignored, onError: (code) => posted.push(code), clock },
    onConfirm: async () => true,
    onDirectory: async () => null,
    onAuthorize: async () => undefined,
    connection: () => world.connection,
    post: (message) => posted.push(message),
    invokeTarget: async () => ({ result: DOCUMENT }),
    async openSession() {
      world.sessions += 1
      const session = world.sessions
      return {
        async request({ command }: { command: { kind: string } }) {
          if (command.kind === 'fetch') saved.push(session)
          return NEWS
        },
        dispose: ignored,
      } as never
    },
  })
  await run.open()
  world.connection = null
  const command = { kind: 'fetch', path: '/kv', method: 'PUT', body: '{}' }
  // The message announces the page and asks at once; the load is counted first, so the command
  // belongs to it.
  run.receive(JSON.stringify({ settings: PAGE, begins: true, id: 1, command }))
  // Well below the 20 seconds of patience: the change is neither sent nor failed.
  await clock.advance(5_000)
  expect([saved, posted]).toEqual([[], []])
  world.connection = 2
  // More than one waiting step of 800 ms, so the run notices connection 2 and has the client open
  // session 2.
  await clock.advance(1_000)
  await settle()
  expect(saved).toEqual([2])
  expect(posted).toContainEqual({ kind: 'reply', id: 1, ok: true, value: NEWS })
  run.close()
})
