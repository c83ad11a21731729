import { spawn } from 'node:child_process'
import { lstat, mkdir, readdir, readFile, realpath, stat, writeFile } from 'node:fs/promises'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { Refusal } from './refusal.ts'

const COMMAND_TIMEOUT_MS = 20_000
const MAX_OUTPUT_LENGTH = 200_000
const MAX_SEARCHED_BYTES = 1_048_576
const NEVER_LISTED = new Set(['.git', 'node_modules', '.zephyn'])

export interface FolderEntry {
  name: string
  path: string
  kind: 'file' | 'dir' | 'symlink'
}
export interface FoundLine {
  relPath: string
  lineNumber: number
  lineText: string
}
export interface CommandOutcome {
  output: string
  failed: boolean
}

/**
 * The home folder of this computer, and all that its agents and phones ever see of the disk: files of whoever runs the
 * sandbox stay out of reach.
 */
export class WorkFolder {
  readonly root: string

  constructor(root: string) {
    this.root = root
  }

  /** The real path, "~" and links resolved. Refuses whatever leads out. */
  async inside(path: string, base = this.root): Promise<string> {
    const root = await realpath(this.root)
    const target = resolve(
      await realpath(base),
      path === '~' || path.startsWith('~/') ? `${root}${path.slice(1)}` : path,
    )
    for (let existing = target; ; existing = dirname(existing)) {
      const real = await realpath(existing).catch(() => null)
      if (real !== null) {
        if (real !== root && !real.startsWith(root + sep)) break
        return join(real, relative(existing, target))
      }
      // A link to a file that does not exist yet would be made wherever it points.
      if (await lstat(existing).catch(() => null)) break
    }
    throw new Refusal('ACCESS_DENIED', `${path} lies outside the folder of this computer`)
  }

  async isFolder(path: string): Promise<boolean> {
    return stat(await this.inside(path)).then(
      (entry) => entry.isDirectory(),
      () => false,
    )
  }

  async list(path: string, base?: string): Promise<FolderEntry[]> {
    const folder = await this.inside(path, base)
    const entries = await readdir(folder, { withFileTypes: true })
    return entries
      .filter((entry) => !NEVER_LISTED.has(entry.name))
      .map((entry) => ({
        name: entry.name,
        path: join(folder, entry.name),
        kind: entry.isDirectory()
          ? ('dir' as const)
          : entry.isSymbolicLink()
            ? ('symlink' as const)
            : ('file' as const),
      }))
      .sort((a, b) => Number(b.kind === 'dir') - Number(a.kind === 'dir') || a.name.localeCompare(b.name))
  }

  /** Paths of all files below a folder, relative to it. */
  async files(base: string, cap = 2_000): Promise<string[]> {
    const found: string[] = []
    const walk = async (folder: string) => {
      for (const entry of await this.list(folder)) {
        if (found.length >= cap) return
        if (entry.kind === 'dir') await walk(entry.path)
        else if (entry.kind === 'file') found.push(entry.path)
      }
    }
    const start = await this.inside(base)
    await walk(start)
    return found.map((path) => relative(start, path))
  }

  async search(base: string, query: string, { caseSensitive = false, maxMatches = 200 } = {}): Promise<FoundLine[]> {
    const fold = (text: string) => (caseSensitive ? text : text.toLowerCase())
    const found: FoundLine[] = []
    for (const relPath of await this.files(base)) {
      const path = await this.inside(relPath, base)
      if ((await stat(path)).size > MAX_SEARCHED_BYTES) continue
      for (const [at, lineText] of (await readFile(path, 'utf8')).split('\n').entries()) {
        if (!fold(lineText).includes(fold(query))) continue
        found.push({ relPath, lineNumber: at + 1, lineText })
        if (found.length >= maxMatches) return found
      }
    }
    return found
  }

  async read(path: string, base?: string): Promise<string> {
    return readFile(await this.inside(path, base), 'utf8')
  }

  async write(path: string, text: string, base?: string): Promise<void> {
    const target = await this.inside(path, base)
    await mkdir(dirname(target), { recursive: true })
    await writeFile(target, text)
  }

  /** Runs a command there for a limited time. Neither it nor what it starts outlives the signal. */
  async run(command: string, base: string, signal: AbortSignal): Promise<CommandOutcome> {
    const cwd = await this.inside(base)
    signal.throwIfAborted()
    return new Promise((done) => {
      // Settings and passwords of the sandbox are no business of the project's scripts.
      const env = { PATH: process.env.PATH, HOME: this.root, LANG: 'C.UTF-8', NODE_ENV: 'development' } as const
      const child = spawn('/bin/sh', ['-c', command], { cwd, env, detached: true, stdio: ['ignore', 'pipe', 'pipe'] })
      let output = ''
      const collect = (data: Buffer) => {
        if (output.length < MAX_OUTPUT_LENGTH) output += data.toString()
      }
      const kill = () => {
        try {
          process.kill(-(child.pid as number), 'SIGKILL')
        } catch {
          // It has ended by itself.
        }
      }
      const timer = setTimeout(kill, COMMAND_TIMEOUT_MS)
      signal.addEventListener('abort', kill, { once: true })
      const end = (failed: boolean, text = output.trimEnd()) => {
        clearTimeout(timer)
        signal.removeEventListener('abort', kill)
        done({ output: text || '(no output)', failed })
      }
      child.stdout.on('data', collect)
      child.stderr.on('data', collect)
      child.on('error', (error) => end(true, error.message))
      child.on('close', (code) => end(code !== 0))
    })
  }
}
