/*
 * Gives file access, search and commands within one home folder. Paths from callers pass through
 * `inside`, which yields a real path or refuses, and only then reach the disk or the machine.
 * `files` walks the tree with `list`, and `search` reads what `files` finds, so what `list` leaves
 * out is missing from both.
 */
import { type CommandOutcome, type Disk, type Machine, notThere } from './machine.ts'
import { dirname, join, relative, resolve, sep } from './paths.ts'
import { Refusal } from './refusal.ts'
import { utf8Text } from './utf8-text.ts'

/**
 * A larger file is skipped by `search`; one of exactly this size is still read.
 */
const MAX_SEARCHED_BYTES = 1_048_576
/**
 * Hidden from listings, and so from `files` and `search`; `read` and `write` don't consult this
 * set.
 */
const NEVER_LISTED = new Set(['.git', 'node_modules', '.zephyn'])

/**
 * Makes a throw usable as an expression, to the right of `??`.
 */
const raise = (error: Error): never => {
  throw error
}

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

/**
 * The home folder of this computer, and all that its agents and phones ever see of the disk: files of whoever runs the
 * sandbox stay out of reach.
 */
export class WorkFolder {
  readonly root: string
  readonly disk: Disk
  private readonly machine: Machine

  constructor(root: string, machine: Machine) {
    this.root = root
    this.machine = machine
    this.disk = machine.disk
  }

  /** The real path, "~" and links resolved. Refuses whatever leads out. */
  async inside(path: string, base = this.root): Promise<string> {
    const { disk } = this
    const root = (await disk.realPath(this.root)) ?? raise(notThere(this.root))
    const target = resolve(
      (await disk.realPath(base)) ?? raise(notThere(base)),
      path === '~' || path.startsWith('~/') ? `${root}${path.slice(1)}` : path,
    )
    // Climbs to the nearest ancestor that exists, then appends the rest. For a new `a/b.txt` in an
    // empty root `/h`, it climbs to `/h` and returns `/h/a/b.txt`.
    for (let existing = target; ; existing = dirname(existing)) {
      const real = await disk.realPath(existing)
      if (real !== null) {
        // The separator matters: without it, `/home/ada2` would pass as part of `/home/ada`.
        if (real !== root && !real.startsWith(root + sep)) break
        return join(real, relative(existing, target))
      }
      // A link to a file that does not exist yet would be made wherever it points.
      if (disk.lstat(existing)) break
    }
    throw new Refusal('ACCESS_DENIED', `${path} lies outside the folder of this computer`)
  }

  async isFolder(path: string): Promise<boolean> {
    return this.disk.stat(await this.inside(path))?.kind === 'dir'
  }

  async list(path: string, base?: string): Promise<FolderEntry[]> {
    const folder = await this.inside(path, base)
    // Keeps entries of the top folder from getting a path such as `//name`.
    const start = folder === sep ? sep : folder + sep
    const entries = await this.disk.list(folder)
    return entries
      .filter((entry) => !NEVER_LISTED.has(entry.name))
      .map(({ name, kind }) => ({ name, path: start + name, kind }))
      .sort((a, b) => Number(b.kind === 'dir') - Number(a.kind === 'dir') || a.name.localeCompare(b.name))
  }

  /** Paths of all files below a folder, relative to it. */
  async files(base: string, cap = 2_000): Promise<string[]> {
    const found: string[] = []
    const walk = async (folder: string) => {
      // Links are neither followed nor reported, so a link back to a parent can't make the walk
      // endless. Subfolders come before a folder's own files, which are therefore the first to
      // fall to the cap.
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
      if ((this.disk.stat(path)?.size ?? 0) > MAX_SEARCHED_BYTES) continue
      for (const [at, lineText] of utf8Text(await this.disk.read(path))
        .split('\n')
        .entries()) {
        // An empty query matches every line, up to `maxMatches`.
        if (!fold(lineText).includes(fold(query))) continue
        found.push({ relPath, lineNumber: at + 1, lineText })
        if (found.length >= maxMatches) return found
      }
    }
    return found
  }

  async read(path: string, base?: string): Promise<string> {
    return utf8Text(await this.disk.read(await this.inside(path, base)))
  }

  async write(path: string, text: string, base?: string): Promise<void> {
    await this.disk.write(await this.inside(path, base), text)
  }

  /** Neither the command nor what it starts outlives the signal. */
  async run(command: string, base: string, signal: AbortSignal): Promise<CommandOutcome> {
    const cwd = await this.inside(base)
    // The signal may have fired while the path was being resolved; then nothing is started.
    signal.throwIfAborted()
    // A machine that can't run programs gives a failed outcome instead of an error: `git status`
    // yields `git: command not found`.
    if (!this.machine.run) return { output: `${command.split(' ')[0]}: command not found`, failed: true }
    return this.machine.run(command, { cwd, home: this.root }, signal)
  }
}
