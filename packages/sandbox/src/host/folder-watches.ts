import { type FSWatcher, watch } from 'node:fs'
import { FILE_BROWSER_EVENT_CHANNEL, fsWatchTopic } from 'tamber-shared/event-topics'
import type { PushToPhones } from './desktop.ts'
import type { WorkFolder } from './work-folder.ts'

const SILENT = /(?:^|\/)(?:\.git|node_modules|\.zephyn)(?:\/|$)/

/** Tells phones what changes in the folders that they have open. */
export class FolderWatches {
  private readonly watchers = new Map<string, FSWatcher>()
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
        else if (!relPath || !SILENT.test(relPath))
          this.push(FILE_BROWSER_EVENT_CHANNEL, { workdir, ...(relPath && { relPath }) })
      })
      watcher.on('error', () => this.end(workdir))
      this.watchers.set(workdir, watcher)
    } catch {
      // The folder went away meanwhile: whoever reads it finds out.
    }
  }

  private end(workdir: string): void {
    this.watchers.get(workdir)?.close()
    this.watchers.delete(workdir)
  }
  stop(): void {
    for (const workdir of [...this.watchers.keys()]) this.end(workdir)
  }
}
