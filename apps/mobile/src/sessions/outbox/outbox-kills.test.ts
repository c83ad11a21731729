/*
 * Builds the phone program into one file and runs it as a process of its own against a sandbox
 * server. A first run without a kill tells how many writes there are, and the points of death are
 * derived from that number. Each death then takes two runs on the same disk, one that is killed
 * and one that may finish, and the second has to report both messages once and in order. The
 * folder, the server and the person are set up once and shared by all runs.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createHost } from 'computer/create-host'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createSandboxControl } from '../../../../../packages/sandbox/src/control-client.ts'
import { type Sandbox, startSandbox } from '../../../../../packages/sandbox/src/sandbox.ts'
import { mapWithWorkers } from '../../../testing/map-with-workers'
import type { PhoneProgramTask } from './testing/phone-program'

const CLIENT_IDS = ['first', 'second']
const AT_ONCE = 6
/** Without a number, one at each write. */
const KILLS = Number(process.env.ZEPHYN_KILLS ?? 0)

let folder: string
let sandbox: Sandbox
let phoneOf: () => Promise<Omit<PhoneProgramTask, 'killAt'>>

beforeAll(async () => {
  vi.stubEnv('SANDBOX_AGENT_PACE', '0')
  folder = mkdtempSync(join(tmpdir(), 'zephyn-kills-'))
  await buildPhone(folder)
  sandbox = await startSandbox({ port: 0, password: 'test', createHost })
  const email = 'kills@example.com'
  const person = await createSandboxControl(sandbox.origin).addPerson({ name: 'Kills', email, computers: ['Desk'] })
  // Each call signs in as a new device and picks a new session, so runs at the same time do not
  // mix their messages.
  phoneOf = async () => {
    const deviceId = crypto.randomUUID()
    const answer = await fetch(`${sandbox.origin}/api/auth/password/login`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ username: email, password: 'test', deviceId }),
    })
    const { accessToken } = await answer.json()
    const computer = person.computers[0]?.deviceId as string
    const place = { origin: sandbox.origin, accountId: person.id, computer, sessionId: crypto.randomUUID() }
    return { ...place, accessToken, deviceId, clientIds: CLIENT_IDS }
  }
})
afterAll(async () => {
  vi.unstubAllEnvs()
  await sandbox.close()
  rmSync(folder, { recursive: true, force: true })
})

/** One file that Node runs by itself: the app's own modules, with the twins for Node. */
async function buildPhone(outDir: string): Promise<void> {
  const { build } = await import('vite')
  await build({
    configFile: false,
    logLevel: 'error',
    resolve: {
      alias: { '@': fileURLToPath(new URL('../..', import.meta.url)) },
      extensions: ['.node.ts', '.ts', '.tsx', '.mjs', '.js', '.json'],
    },
    ssr: { noExternal: true },
    build: {
      ssr: fileURLToPath(new URL('./testing/phone-program.ts', import.meta.url)),
      outDir,
      target: 'node24',
      minify: false,
      rolldownOptions: { output: { entryFileNames: 'phone.mjs', codeSplitting: false } },
    },
  })
}

function runPhone(task: PhoneProgramTask, disk: string) {
  // The promise has no rejection: a killed process is an expected result here, told by its signal.
  return new Promise<{ signal: string | null; output: string }>((resolve) => {
    const env = { ...process.env, ZEPHYN_STATE_DIR: disk, ZEPHYN_PHONE_TASK: JSON.stringify(task) }
    const program = join(folder, 'phone.mjs')
    // After 15 seconds Node ends the process with SIGTERM, which the final comparison tells apart
    // from the expected SIGKILL.
    const child = spawn(process.execPath, [program], { env, stdio: ['ignore', 'pipe', 'inherit'], timeout: 15_000 })
    let output = ''
    child.stdout.on('data', (data) => {
      output += data
    })
    // Close comes only after the output streams have ended, so the output is complete here; exit
    // could come earlier.
    child.on('close', (_code, signal) => resolve({ signal, output }))
  })
}

test('killed at any write to its disk, the phone delivers everything once and in order after the next start', async () => {
  const whole = await runPhone(await phoneOf(), mkdtempSync(join(folder, 'disk-')))
  const { writes, said } = JSON.parse(whole.output)
  expect(said).toEqual(CLIENT_IDS)

  // Each write is taken twice, once with after false and once with true. Three writes give six
  // deaths: 1 false, 1 true, 2 false, 2 true, 3 false, 3 true. A larger ZEPHYN_KILLS starts again
  // at write 1.
  const deaths = Array.from({ length: KILLS || 2 * writes }, (_, at) => ({
    write: 1 + ((at >> 1) % writes),
    after: at % 2 === 1,
  }))
  const outcomes = await mapWithWorkers(deaths, AT_ONCE, async (killAt) => {
    const phone = await phoneOf()
    // A new disk for each death, but the same one for both runs: the second has only what the
    // first had written before it died.
    const disk = mkdtempSync(join(folder, 'disk-'))
    const { signal } = await runPhone({ ...phone, killAt }, disk)
    const { output } = await runPhone(phone, disk)
    return { killAt, signal, said: JSON.parse(output).said }
  })
  // The signal is compared too, because a first run that ended by itself would have tested no
  // kill.
  expect(outcomes).toEqual(deaths.map((killAt) => ({ killAt, signal: 'SIGKILL', said: CLIENT_IDS })))
}, 3_600_000)
