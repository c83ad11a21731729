import { FILE_BROWSER_EVENT_CHANNEL, fsWatchTopic } from 'tamber-shared/event-topics'
import type { PushToPhones } from './desktop.ts'
import { join } from './paths.ts'
import type { WorkFolder } from './work-folder.ts'

/** Thousands of files can be written in a second: one word for each folder is enough. */
const GATHER_MS = 100
const SILENT = /(?:^|\/)(?:\.git|node_modules|\.zephyn)(?:\/|$)/

interface Followed {
  root: string
  /** One for each folder: Node's own way to watch all of them takes minutes when thousands of files come at once. */
  watchers: Map<string, { close(): void }>
  /** The last change in each folder that nobody has been told of. */
  untold: Map<string, string>
}

/** Tells phones what changes in the folders that they have open. */
export class FolderWatches {
  private readonly followed = new Map<string, Followed>()
  private readonly files: WorkFolder
  private readonly push: PushToPhones
  private readonly isWatched: (topic: string) => boolean

  constructor(files: WorkFolder, push: PushToPhones, isWatched: (topic: string) => boolean) {
    this.files = files
    this.push = push
    this.isWatched = isWatched
  }

  /** Until nobody follows the folder any more. */
  async follow(workdir: string): Promise<void> {
    if (this.followed.has(workdir)) return
    const root = await this.files.inside(workdir).catch(() => null)
    if (!root || this.followed.has(workdir)) return
    this.followed.set(workdir, { root, watchers: new Map(), untold: new Map() })
    await this.watchFolder(workdir, '')
  }

  private async watchFolder(workdir: string, relPath: string): Promise<void> {
    const followed = this.followed.get(workdir)
    if (!followed || followed.watchers.has(relPath) || SILENT.test(relPath)) return
    const folder = join(followed.root, relPath)
    const pathOf = (name: string) => (relPath ? `${relPath}/${name}` : name)
    try {
      const watcher = this.files.disk.watch(folder, (event, name) => {
        if (!this.isWatched(fsWatchTopic(workdir))) return this.end(workdir)
        const changed = name ? pathOf(name) : relPath
        if (SILENT.test(changed)) return
        if (event === 'rename') this.noteFolder(workdir, changed)
        this.gather(workdir, changed)
      })
      followed.watchers.set(relPath, watcher)
      for (const { name, kind } of await this.files.disk.list(folder))
        if (kind === 'dir') await this.watchFolder(workdir, pathOf(name))
    } catch {
      // The folder went away meanwhile: whoever reads it finds out.
    }
  }

  /** Something with this name has come or gone. */
  private noteFolder(workdir: string, relPath: string): void {
    const followed = this.followed.get(workdir)
    if (!followed) return
    if (this.files.disk.stat(join(followed.root, relPath))?.kind === 'dir') {
      void this.watchFolder(workdir, relPath)
    } else {
      followed.watchers.get(relPath)?.close()
      followed.watchers.delete(relPath)
    }
  }

  private gather(workdir: string, relPath: string): void {
    const untold = this.followed.get(workdir)?.untold
    if (!untold) return
    if (untold.size === 0) setTimeout(() => this.tell(workdir), GATHER_MS)
    untold.set(relPath.slice(0, relPath.lastIndexOf('/') + 1), relPath)
  }
  private tell(workdir: string): void {
    const untold = this.followed.get(workdir)?.untold
    const changes = [...(untold?.values() ?? [])]
    untold?.clear()
    for (const relPath of changes) this.push(FILE_BROWSER_EVENT_CHANNEL, { workdir, ...(relPath && { relPath }) })
  }

  private end(workdir: string): void {
    for (const watcher of this.followed.get(workdir)?.watchers.values() ?? []) watcher.close()
    this.followed.delete(workdir)
  }
  stop(): void {
    for (const workdir of [...this.followed.keys()]) this.end(workdir)
  }
}
