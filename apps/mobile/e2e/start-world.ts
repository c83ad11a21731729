/*
 * Starts the sandbox as a child process with a temporary folder of its own, and waits until it
 * prints where it listens. That origin goes into the control and back to the caller, who has to
 * call end() to stop the process and remove the folder.
 */
import { spawn } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createSandboxControl, type SandboxControl } from 'sandbox/control'

const main = fileURLToPath(new URL('../../../packages/sandbox/src/main.ts', import.meta.url))

export interface World {
  origin: string
  /** Makes the outside misbehave. */
  control: SandboxControl
}

/** The outside of the app, started for one test or measurement. */
export async function startWorld(
  settings: Record<string, string> = {},
  more: string[] = [],
): Promise<World & { end: () => Promise<void> }> {
  const folder = await mkdtemp(join(tmpdir(), 'zephyn-world-'))
  const files = ['--state', join(folder, 'state.db'), '--work', join(folder, 'work')]
  const options = [
    '--disable-warning=ExperimentalWarning',
    main,
    '--port',
    '0',
    '--web',
    settings.ZEPHYN_WEB ?? process.env.ZEPHYN_WEB ?? '',
    ...files,
    ...more,
  ]
  // Later entries win: a caller's settings override the pace of 0.3, and both override the
  // environment.
  const child = spawn('node', options, { env: { ...process.env, SANDBOX_AGENT_PACE: '0.3', ...settings } })
  // Listened for from the start, so end() also returns when the process has closed before it is
  // called.
  const ended = new Promise<void>((resolve) => child.on('close', () => resolve()))
  const origin = await new Promise<string>((resolve, reject) => {
    // Output comes in pieces of any size, so the ready line is looked for in all of it so far.
    let output = ''
    const read = (data: Buffer) => {
      output += data
      const ready = /^ready (\S+)$/m.exec(output)
      if (ready?.[1]) resolve(ready[1])
    }
    child.stdout.on('data', read)
    child.stderr.on('data', read)
    child.on('close', () => reject(new Error(`The sandbox did not start: ${output}`)))
  })
  return {
    origin,
    control: createSandboxControl(origin),
    async end() {
      // The folder goes only after the process has closed, since it holds the state and work files
      // given to it.
      child.kill()
      await ended
      await rm(folder, { recursive: true, force: true })
    },
  }
}
