import { type FSWatcher, watch } from 'node:fs'
import { FILE_BROWSER_EVENT_CHANNEL, fsWatchTopic } from 'tamber-shared/event-topics'
import type { PushToPhones } from './desktop.ts'
import type { WorkFolder } from './work-folder.ts'

/** Thousands of files can be written in a second: one word for each folder is enough. */
const GATHER_MS = 100
const SILENT = /(?:^|\/)(?:\.git|node_modules|\.zephyn)(?:\/|$)/

/** Tells phones what changes in the folders that they have open. */
export class FolderWatches {
  private readonly watchers = new Map<string, FSWatcher>()
  /** The last change of each folder that nobody has been told of, by what is watched. */
  private readonly untold = new Map<string, Map<string, string | undefined>>()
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
    if (this.watchers.has(workdir)) return
    const folder = await this.files.inside(workdir).catch(() => null)
    if (!folder || this.watchers.has(workdir)) return
    try {
      const watcher = watch(folder, { recursive: true }, (_event, name) => {
        const relPath = name?.toString().replaceAll('\\', '/')
        if (!this.isWatched(fsWatchTopic(workdir))) this.end(workdir)
        else if (!relPath || !SILENT.test(relPath)) this.gather(workdir, relPath)
      })
      watcher.on('error', () => this.end(workdir))
      this.watchers.set(workdir, watcher)
    } catch {
      // The folder went away meanwhile: whoever reads it finds out.
    }
  }

  private gather(workdir: string, relPath: string | undefined): void {
    const held = this.untold.get(workdir)
    const changes = held ?? new Map<string, string | undefined>()
    changes.set(relPath?.slice(0, relPath.lastIndexOf('/') + 1) ?? '/', relPath)
    if (held) return
    this.untold.set(workdir, changes)
    setTimeout(() => {
      this.untold.delete(workdir)
      if (!this.watchers.has(workdir)) return
      for (const path of changes.values())
        this.push(FILE_BROWSER_EVENT_CHANNEL, { workdir, ...(path && { relPath: path }) })
    }, GATHER_MS)
  }

  private end(workdir: string): void {
    this.watchers.get(workdir)?.close()
    this.watchers.delete(workdir)
  }
  stop(): void {
    for (const workdir of [...this.watchers.keys()]) this.end(workdir)
  }
}
