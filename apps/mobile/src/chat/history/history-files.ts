import { digestOf } from 'tamber-shared/digest'
import { CodedError } from '@/lib/coded-error'
import { createSerialQueue } from '@/lib/serial-queue'
import { guardCacheWrite } from '@/sessions/history-view/disk/cache-write-failures'
import { createHistoryDiskIO, type HistoryDiskIO } from '@/sessions/history-view/disk/history-disk-io'
import type { RoomFiles } from './message-log'

/** Gives each room of one account its own files. */
export type ChatHistoryFiles = (roomId: string) => RoomFiles & { removeAll(): Promise<void> }

let opened: HistoryDiskIO | null = null
const disk = () => {
  opened ??= createHistoryDiskIO('chat-history-v2')
  return opened
}
const inOrder = createSerialQueue()
let generation = 0

export function createChatHistoryFiles(userId: string, realm: string, isCurrent: () => boolean): ChatHistoryFiles {
  const created = generation
  const work = <Result>(act: () => Promise<Result>): Promise<Result> =>
    inOrder(async () => {
      if (!userId || !isCurrent() || created !== generation) throw new CodedError('OWNER_CHANGED')
      return act()
    })
  return (roomId) => {
    const name = digestOf(JSON.stringify([userId, realm, roomId])).slice(0, 40)
    const pathOf = (file: string) => `${name}.${file}.json`
    return {
      read: (file) => work(() => disk().read(pathOf(file))),
      write: (file, text) => work(() => guardCacheWrite(() => disk().write(pathOf(file), text))),
      remove: (file) => work(() => disk().remove(pathOf(file))),
      removeAll: () =>
        work(async () => {
          const own = (await disk().files()).filter((file) => file.startsWith(`${name}.`))
          await Promise.all(own.map((file) => disk().remove(file)))
        }),
    }
  }
}

/** Ends all work on the files and removes them, as at sign-out. */
export function clearChatHistoryFiles(): Promise<void> {
  generation++
  return inOrder(async () => {
    const names = await disk().files()
    await Promise.allSettled(names.map((name) => disk().remove(name)))
  })
}
