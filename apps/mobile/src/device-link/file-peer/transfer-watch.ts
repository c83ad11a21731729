/*
 * Guards one running receive by the bytes that have reached the file. A timer feeds that count to
 * a watchdog; after 15 s without growth it rejects the receive and closes the connection,
 * otherwise it asks the page for stats, which set the connection's path and go to the log. The
 * target must be open in the received files beforehand, since the count reads 0 without one.
 */
import { type Clock, every } from '@/lib/clock'
import { log } from '@/lib/log'
import { asRecord, parseJson } from '@/lib/read-record'
import type { ComputerConnection } from './computer-connection'
import type { PageCommands } from './page-commands'
import type { ReceivedFiles } from './received-files'
import { createFileTransferWatchdog, FILE_PEER_PROGRESS_SAMPLE_MS, fileTransferPath } from './transfer-guards'

const STATS_MS = 5_000

export interface TransferWatchOptions {
  page: PageCommands
  connection: ComputerConnection
  received: ReceivedFiles
  size: number
  trace?: number
  clock: Clock
}

/** Looks at a transfer once a second and ends it when nothing moves. Returns the function that stops looking. */
export function watchTransfer({ page, connection, received, size, trace, clock }: TransferWatchOptions): () => void {
  const watchdog = createFileTransferWatchdog(clock.monotonic)
  const startedAt = clock.monotonic()
  let isStalled = false
  let isAsking = false
  let hasEnded = false

  async function sampleStats(): Promise<void> {
    if (isAsking) return
    isAsking = true
    // A stats answer that takes longer than 5 s no longer holds back the next question.
    const guard = clock.setTimeout(() => {
      isAsking = false
    }, STATS_MS)
    try {
      const stats = await page.send('stats', [connection.id])
      // An answer that comes after the end must not change the path or write a log line.
      if (hasEnded) return
      connection.path = fileTransferPath(stats)
      const written = received.written(connection.id)
      const elapsedMs = clock.monotonic() - startedAt
      const seen = asRecord(typeof stats === 'string' ? parseJson(stats) : null)
      log('debug', 'files', 'direct transfer progress', {
        trace,
        elapsedMs,
        written,
        size,
        path: connection.path,
        protocol: seen?.protocol,
        rttMs: seen?.rttMs,
      })
    } catch {
      // Only the file counts.
    } finally {
      clock.clearTimeout(guard)
      isAsking = false
    }
  }

  const stop = every(
    FILE_PEER_PROGRESS_SAMPLE_MS,
    () => {
      // Ticks go on until the caller stops them, so this keeps the rejection and the close from
      // being repeated.
      if (isStalled) return
      if (watchdog(received.written(connection.id)) === 'stalled') {
        isStalled = true
        log('debug', 'files', 'slow transfer fallback', { trace, reason: 'stalled', path: connection.path })
        page.rejectReceive(connection.id, 'FILE_PEER_SLOW')
        page.send('close', [connection.id]).catch(() => undefined)
        return
      }
      void sampleStats()
    },
    clock,
  )
  return () => {
    hasEnded = true
    stop()
  }
}
