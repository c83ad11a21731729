/*
 * Runs the real client against fake ports: a clock set by hand, a computer that hands out one
 * fixed document, and sessions that record what was said to them and whether they were disposed
 * of. Opening the client already opens the first session, so sessions[0] exists before a test asks
 * anything. The tests follow how sessions are replaced and disposed of, and how lost answers are
 * marked.
 */
import { expect, test } from 'vitest'
import { isOutcomeUnknown, openPluginSettingsClient } from './settings-client'

const FILES = [{ path: 'index.html', mime: 'text/html', size: 1 }]
const DOCUMENT = {
  pageId: 'p'.repeat(20),
  pluginId: 'mail',
  manifestId: 'mail',
  name: 'Mail',
  entry: 'index.html',
  files: FILES,
}

async function openClient() {
  const sessions: { said: unknown[]; isOver: boolean }[] = []
  const world = { now: 0, answer: async (): Promise<unknown> => 'answer' }
  const client = await openPluginSettingsClient({
    identity: { deviceId: 'studio', instanceId: 'mail', expectedInstalledApproval: 'a1' },
    assertCurrent: () => undefined,
    now: () => world.now,
    invokeTarget: async () => ({ result: DOCUMENT }),
    async openSession() {
      const session = { said: [] as unknown[], isOver: false }
      sessions.push(session)
      return {
        request(value: unknown) {
          session.said.push(value)
          return world.answer()
        },
        dispose() {
          session.isOver = true
        },
      } as never
    },
  })
  return { client, sessions, world }
}

test('another sealed session takes over under the page: after a while, and with a new connection', async () => {
  const { client, sessions, world } = await openClient()
  await client.fetch('/kv')
  // The first session was opened at 0, so at 240_000 its time is just up. Both fetches find it
  // worn and share one new session, which is why the second entry counts two requests.
  world.now = 240_000
  await Promise.all([client.fetch('/kv'), client.fetch('/kv')])
  expect(sessions.map(({ said, isOver }) => [said.length, isOver])).toEqual([
    [1, true],
    [2, false],
  ])
  client.renew()
  await client.fetch('/kv')
  expect(sessions).toHaveLength(3)
})

test('a session with a question out ends once that is answered', async () => {
  const { client, sessions, world } = await openClient()
  let answer = (_: unknown) => {}
  world.answer = () => new Promise((resolve) => (answer = resolve))
  const asked = client.fetch('/kv')
  // The fetch has already reached the session without waiting, so renew meets a session with one
  // pending request and must leave it open.
  client.renew()
  expect(sessions[0]?.isOver).toBe(false)
  answer('late')
  expect(await asked).toBe('late')
  expect(sessions[0]?.isOver).toBe(true)
})

test('what was to be changed may be changed when the answer got lost; what was read was only read', async () => {
  const { client, world } = await openClient()
  // A new Error for each call: the client marks the error object itself, and a shared one would
  // carry the mark from the PUT into the GET.
  world.answer = () => Promise.reject(new Error('CONNECTION_LOST'))
  expect(isOutcomeUnknown(await client.fetch('/kv', 'PUT', '{}').catch((error) => error))).toBe(true)
  expect(isOutcomeUnknown(await client.fetch('/kv').catch((error) => error))).toBe(false)
})
