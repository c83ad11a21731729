import type { FilePeerFile } from 'tamber-shared/file-peer/file-peer-messages'
import type { Clock } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { files } from '@/platform/files/files'
import type { FileProgress } from '../media/peer-hooks'
import type { ComputerConnection } from './computer-connection'
import type { PageCommands } from './page-commands'
import type { ReceivedFiles } from './received-files'
import { watchTransfer } from './transfer-watch'

export interface ReceiveFileOptions {
  page: PageCommands
  connection: ComputerConnection
  received: ReceivedFiles
  file: FilePeerFile
  path: string
  trace?: number
  onProgress?: FileProgress
  clock: Clock
}

/** Brings a file that the computer has opened to the path, or leaves nothing there. */
export async function receiveFile(options: ReceiveFileOptions): Promise<void> {
  const { page, connection, received, file, path, trace, onProgress, clock } = options
  const { id } = connection
  const { ticket, size } = file
  received.open(id, await files.openWriter(path), size, onProgress)
  const stopWatching = watchTransfer({ page, connection, received, size, trace, clock })
  try {
    await page.send('receive', [id, ticket, size])
    // The file became shorter on the way: half of it must not pass for the whole.
    if (received.written(id) !== size) throw new CodedError('FILE_PEER_CHANGED')
    await received.close(id)
  } catch (error) {
    await received.close(id).catch(() => undefined)
    await files.remove(path).catch(() => undefined)
    throw error
  } finally {
    stopWatching()
  }
}
