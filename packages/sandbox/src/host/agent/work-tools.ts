import { execFile } from 'node:child_process'
import { mkdir, readdir, readFile, realpath, writeFile } from 'node:fs/promises'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { Refusal } from '../refusal.ts'

const COMMAND_TIMEOUT_MS = 20_000
const MAX_OUTPUT_BYTES = 200_000

export interface ToolOutcome {
  output: string
  failed: boolean
}

/** What the agent can do on this computer: real files and commands, never outside its work folder. */
export class WorkTools {
  private readonly folder: string

  constructor(folder: string) {
    this.folder = folder
  }

  /** The path inside the work folder, links resolved; anything that leads out is refused. */
  async inside(path: string): Promise<string> {
    const root = await realpath(this.folder)
    const target = resolve(root, path)
    let existing = target
    for (;;) {
      const real = await realpath(existing).catch(() => null)
      if (real !== null) {
        if (real !== root && !real.startsWith(root + sep)) break
        return join(real, relative(existing, target))
      }
      existing = dirname(existing)
    }
    throw new Refusal('ACCESS_DENIED', `${path} lies outside the work folder`)
  }

  async list(path = '.'): Promise<string[]> {
    const entries = await readdir(await this.inside(path), { withFileTypes: true })
    return entries
      .filter((entry) => entry.name !== '.git')
      .map((entry) => entry.name + (entry.isDirectory() ? '/' : ''))
      .sort()
  }

  async read(path: string): Promise<string> {
    return readFile(await this.inside(path), 'utf8')
  }

  async write(path: string, text: string): Promise<void> {
    const target = await this.inside(path)
    await mkdir(dirname(target), { recursive: true })
    await writeFile(target, text)
  }

  /** A command of the user's own agent, in the work folder, for a limited time. */
  run(command: string, signal: AbortSignal): Promise<ToolOutcome> {
    return new Promise((done) => {
      execFile(
        '/bin/sh',
        ['-c', command],
        { cwd: this.folder, timeout: COMMAND_TIMEOUT_MS, maxBuffer: MAX_OUTPUT_BYTES, signal, killSignal: 'SIGKILL' },
        (error, stdout, stderr) => {
          const output = [stdout, stderr].filter(Boolean).join('\n').trimEnd()
          done({ output: output || (error ? error.message : '(no output)'), failed: error !== null })
        },
      )
    })
  }
}
