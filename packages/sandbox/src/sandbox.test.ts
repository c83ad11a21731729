/*
 * Runs whole sandboxes through startTestSandbox and checks what outlives a restart, what a start
 * refuses, and which requests the server turns away. The tests that need files share one variable
 * for a folder, made anew before each test and removed after it.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startTestSandbox } from './testing/test-sandbox.ts'

let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'sandbox-test-'))
})
afterEach(() => rm(folder, { recursive: true }))

test('a restart keeps accounts, sessions, names and computers', async () => {
  const places = { stateFile: join(folder, 'state.sqlite'), workFolder: join(folder, 'work') }
  const first = await startTestSandbox(places)
  const person = await first.control.addPerson({ name: 'Stay', email: 'stay@example.com', computers: ['Desk'] })
  const deviceId = person.computers[0]?.deviceId
  // This token is used again after the restart, which is how the test shows that the session was
  // kept.
  const { accessToken: token } = await first.signIn('stay@example.com')
  await first.call('PATCH', `/api/device-link/devices/${deviceId}`, { token, body: { name: 'Renamed' } })
  // The first sandbox must still be running here, as it is what holds the state file.
  await expect(startTestSandbox(places)).rejects.toThrow('in use by another sandbox')
  await first.close()

  const second = await startTestSandbox(places)
  const { devices } = (await second.call('GET', '/api/device-link/devices', { token })).body
  // The new name is kept beside selfName, the one the computer gives itself, and the computer is
  // online again without being added.
  expect(devices).toMatchObject([{ deviceId, name: 'Renamed', selfName: 'Desk', online: true }])
  await second.close()
})

test('a damaged state file is refused and left as it is', async () => {
  const stateFile = join(folder, 'state.sqlite')
  await writeFile(stateFile, 'not a database, but someone may still need it')
  await expect(startTestSandbox({ stateFile })).rejects.toThrow(/state file .* can't be used/)
  // The refusal alone isn't enough: the content must not have been overwritten.
  expect(await readFile(stateFile, 'utf8')).toContain('someone may still need it')
})

test('neither a foreign name for this machine nor the page of another site steers it', async () => {
  const sandbox = await startTestSandbox()
  // Sends a Host header that differs from the address it connects to. resume discards the body, as
  // just the status counts.
  const status = await new Promise((resolve, reject) =>
    request(`${sandbox.origin}/api/auth/providers`, { headers: { host: 'rebound.example' } }, (response) =>
      resolve(response.resume().statusCode),
    )
      .on('error', reject)
      .end(),
  )
  expect(status).toBe(421)
  // The same request twice, with only the Origin header changed.
  const control = (origin: string) => fetch(`${sandbox.origin}/__sandbox/computers`, { headers: { origin } })
  expect((await control('https://elsewhere.example')).status).toBe(403)
  expect((await control(sandbox.origin)).status).toBe(200)
  await sandbox.close()
})
