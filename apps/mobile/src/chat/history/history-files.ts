import { digestOf } from 'tamber-shared/digest'
import { CodedError } from '@/lib/coded-error'
import { createSerialQueue } from '@/lib/serial-queue'
import { guardCacheWrite } from '@/sessions/history-view/disk/cache-write-failures'
import { attemptAll, createHistoryDiskIO, type HistoryDiskIO } from '@/sessions/history-view/disk/history-disk-io'
import type { RoomFiles } from './message-log'

/** Gives each room of one account its own files. */
export type ChatHistoryFiles = (roomId: string) => RoomFiles & { removeAll(): Promise<void> }

let opened: HistoryDiskIO | null = null
const disk = () => {
  opened ??= createHistoryDiskIO('chat-history-v2')
  return opened
}
const inOrder = createSerialQueue()
/** Tries all of them, and tells people when something of a conversation stays on the phone that should not. */
const removeAll = (isMeant: (file: string) => boolean) =>
  guardCacheWrite(async () => {
    const removals = (await disk().files()).filter(isMeant).map((file) => () => disk().remove(file))
    await attemptAll(removals, 'Chat cache cleanup failed')
  })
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
      // What can't be read is as good as none: the service tells it again.
      read: (file) =>
        work(() =>
          disk()
            .read(pathOf(file))
            .catch(() => null),
        ),
      write: (file, text) => work(() => guardCacheWrite(() => disk().write(pathOf(file), text))),
      remove: (file) => work(() => guardCacheWrite(() => disk().remove(pathOf(file)))),
      removeAll: () => work(() => removeAll((file) => file.startsWith(`${name}.`))),
    }
  }
}

/** Ends all work on the files and removes them, as at sign-out. */
export function clearChatHistoryFiles(): Promise<void> {
  generation++
  return inOrder(() => removeAll(() => true))
}
